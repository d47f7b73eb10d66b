import { windowsLibrary } from './library.ts';

const kernel32 = windowsLibrary('kernel32.dll', { SetThreadExecutionState: 'uint32_t (uint32_t state)' });
const [CONTINUOUS, SYSTEM_REQUIRED] = [0x8000_0000, 0x1];

/** Prevents sleep, but lets the display turn off. Ends with the process at the latest. */
export async function preventSleep(signal: AbortSignal): Promise<void> {
  // Windows remembers the state for each thread, and this code always runs on the same one.
  const previous = kernel32.SetThreadExecutionState(CONTINUOUS + SYSTEM_REQUIRED) as number;
  if (!previous) throw new Error('Windows 拒绝了保持唤醒的请求');
  signal.addEventListener('abort', () => kernel32.SetThreadExecutionState(CONTINUOUS), { once: true });
}
