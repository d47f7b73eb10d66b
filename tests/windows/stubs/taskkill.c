// "taskkill /pid N /t /f", which Wine's own taskkill doesn't support. Exits with 128 if there is no such process.
#include <stdlib.h>
#include <windows.h>
#include <tlhelp32.h>

static BOOL end_tree(DWORD pid) {
  HANDLE snapshot = CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
  PROCESSENTRY32 entry = {.dwSize = sizeof entry};
  BOOL ended = TerminateProcess(OpenProcess(PROCESS_TERMINATE, FALSE, pid), 1);
  for (BOOL more = Process32First(snapshot, &entry); more; more = Process32Next(snapshot, &entry)) {
    if (entry.th32ParentProcessID == pid) end_tree(entry.th32ProcessID);
  }
  CloseHandle(snapshot);
  return ended;
}

int main(int argc, char **argv) {
  return argc > 2 && end_tree(atoi(argv[2])) ? 0 : 128;
}
