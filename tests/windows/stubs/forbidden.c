// Takes the place of the programs that company policies and virus scanners block. Writes down its command line.
#include <stdio.h>
#include <windows.h>

int main(void) {
  FILE *starts = fopen("C:\\forbidden.txt", "a");
  fprintf(starts, "%s\n", GetCommandLineA());
  fclose(starts);
  return 1;
}
