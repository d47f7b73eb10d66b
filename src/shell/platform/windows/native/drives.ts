import { windowsLibrary } from './library.ts';

const kernel32 = windowsLibrary('kernel32.dll', {
  QueryDosDeviceW: 'uint32_t (str16 name, _Out_ uint8_t *target, uint32_t length)',
});
const MAX_LENGTH = 1024;

/**
 * Returns the device behind a drive such as "C:", or undefined if there is no such drive. Never waits for the drive.
 */
export function deviceOf(drive: string): string | undefined {
  const target = Buffer.alloc(MAX_LENGTH * 2);
  const length = kernel32.QueryDosDeviceW(drive, target, MAX_LENGTH) as number;
  return length ? target.toString('utf16le').split('\0')[0] : undefined;
}
