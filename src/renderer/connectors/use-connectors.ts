import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { zarn } from '../bridge/zarn.ts';
import { showToast, useConnectorDirectoryStore } from '../store/index.ts';
import { createConnectorFlows } from './flows.ts';

export type Connectors = ReturnType<typeof useConnectors>;

/** A page's view of the connectors. It loads their states and follows the core's changes. */
export function useConnectors() {
  const { definitions, states, phase, sessionGeneration, refreshInstalled } = useConnectorDirectoryStore();
  const [{ workingSet, actions, openPage, reset }] = useState(() =>
    createConnectorFlows({ connectors: zarn.connectors, store: useConnectorDirectoryStore, showToast }),
  );
  const [loading, setLoading] = useState(true);
  useEffect(openPage, [openPage]);

  useEffect(() => {
    const load = () => void refreshInstalled().then(() => setLoading(false));
    reset();
    load();
    return zarn.connectors.onChanged(load);
  }, [sessionGeneration, refreshInstalled, reset]);

  return { definitions, states, phase, loading, ...useStore(workingSet), ...actions };
}
