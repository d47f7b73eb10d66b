import { windowsLibrary } from './library.ts';

const kernel32 = windowsLibrary('kernel32.dll', {
  QueryDosDeviceW: 'uint32_t (str16 name, _Out_ uint8_t *target, uint32_t length)',
  DefineDosDeviceW: 'int32_t (uint32_t flags, str16 name, str16 path)',
});
const MAX_LENGTH = 1024;
const [REMOVE, EXACT_MATCH] = [2, 4];

/**
 * Returns the device behind a drive such as "C:", or undefined if there is no such drive. Never waits for the drive.
 */
export function deviceOf(drive: string): string | undefined {
  const target = Buffer.alloc(MAX_LENGTH * 2);
  const length = kernel32.QueryDosDeviceW(drive, target, MAX_LENGTH) as number;
  return length ? target.toString('utf16le').split('\0')[0] : undefined;
}

/**
 * Gives a folder a drive of its own, such as "Z:", at the latest until the user signs out. Returns undefined if all letters
 * are in use.
 */
export function addDrive(folder: string): string | undefined {
  const drive = Array.from('ZYXWVUTSRQPONMLKJIHGFED', (letter) => `${letter}:`).find((each) => !deviceOf(each));
  return drive && kernel32.DefineDosDeviceW(0, drive, folder) ? drive : undefined;
}

export function removeDrive(drive: string, folder: string): void {
  kernel32.DefineDosDeviceW(REMOVE + EXACT_MATCH, drive, folder);
}
