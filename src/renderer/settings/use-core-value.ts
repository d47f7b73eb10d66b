import { useEffect, useState } from 'react';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { showToast } from '../store/index.ts';
import { readStored, writeStored } from '../store/page-storage.ts';

/** Reads a value once. It is undefined until then, and if the read fails. `read` must be stable between renders. */
export function useCoreValue<T>(read: () => Promise<T>) {
  const [value, setValue] = useState<T>();
  useEffect(() => {
    // A change that the user has made in the meantime is newer.
    read().then(
      (loaded) => setValue((changed) => changed ?? loaded),
      () => undefined,
    );
  }, [read]);
  return [value, setValue] as const;
}

interface CoreSwitch {
  read(): Promise<boolean>;
  /** Rejects if the value was not saved. */
  write(isOn: boolean): Promise<unknown>;
  /** The storage key of a copy that is shown until the core responds. */
  mirrorKey?: string;
}

/** Returns the props of a switch that changes at once, and returns to the core's value if saving fails. */
export function useCoreSwitch({ read, write, mirrorKey }: CoreSwitch) {
  const [value, setValue] = useCoreValue(read);
  useEffect(() => {
    if (mirrorKey && value !== undefined) writeStored(localStorage, mirrorKey, value ? 1 : 0);
  }, [mirrorKey, value]);

  function onChange(isOn: boolean): void {
    setValue(isOn);
    write(isOn).catch(async (error: unknown) => {
      showToast(friendlyIpcErrorMessage(error, '设置未能保存，请重试'));
      setValue(await read().catch(() => !isOn));
    });
  }

  return { checked: value ?? (mirrorKey ? readStored(localStorage, mirrorKey) === 1 : undefined), onChange };
}
