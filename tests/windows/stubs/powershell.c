// Wine has no PowerShell. This one reads its input to the end and prints nothing.
#include <stdio.h>

int main(void) {
  while (getchar() != EOF) {}
  return 0;
}
