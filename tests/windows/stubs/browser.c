// Runs "node browser.cjs ARGS". Passing on our own startup information also passes on descriptors 3 and 4.
#include <wchar.h>
#include <windows.h>

int main(void) {
  static wchar_t command[32768] = L"C:\\node\\node.exe C:\\stubs\\browser.cjs";
  // This program's path contains no space, so the arguments begin at the first one.
  wcscat(command, wcschr(GetCommandLineW(), L' '));
  STARTUPINFOW startup;
  PROCESS_INFORMATION child;
  GetStartupInfoW(&startup);
  if (!CreateProcessW(NULL, command, NULL, NULL, TRUE, 0, NULL, NULL, &startup, &child)) return 1;
  DWORD code;
  WaitForSingleObject(child.hProcess, INFINITE);
  GetExitCodeProcess(child.hProcess, &code);
  return code;
}
