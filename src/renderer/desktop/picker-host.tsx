import { useEffect, useState } from 'react';
import type { PickRequest } from '#shared/bridge/window';
import { zarn } from '../bridge/zarn.ts';
import { lazyComponent } from '../ui/lazy-component.ts';

const PathPicker = lazyComponent(async () => (await import('./path-picker.tsx')).PathPicker);

/** Shows the picker when the core finds no file dialog on this system. */
export function PickerHost() {
  const [request, setRequest] = useState<PickRequest>();
  useEffect(() => zarn.window.onPickRequested(setRequest), []);
  if (!request) return null;

  const finish = (paths: string[]) => {
    setRequest(undefined);
    zarn.window.finishPick(request.id, paths).catch(() => undefined);
  };
  return <PathPicker key={request.id} kind={request.kind} startPath={request.startPath} onFinish={finish} />;
}
