import { expect, test, vi } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import type { ConnectorDefinition, ConnectorState } from '#shared/connectors/connectors';
import { createConnectorDirectoryStore } from '../store/connectors/directory-store.ts';
import { UserSwitch } from '../store/user-switch.ts';
import { createConnectorFlows } from './flows.ts';

const STATE: ConnectorState = { id: 'a', installed: true, bound: false, prereqReady: false };

async function setUp(definition: Partial<ConnectorDefinition> = {}) {
  const core = {
    definitions: async () => [{ id: 'a', name: '甲', ...definition }],
    loadDirectory: () => Promise.reject(new Error('offline')),
    list: async () => [STATE],
    install: vi.fn(async () => ({ ...STATE, warning: '技能未同步' })),
    login: vi.fn(async () => ({ ...STATE, bound: true })),
    setEnabled: () => Promise.reject(new Error('该连接器正在处理中')),
  };
  const connectors = core as Partial<ZarnApi['connectors']> as ZarnApi['connectors'];
  const storage = { getItem: () => null, setItem() {}, removeItem() {} };
  const userSwitch = new UserSwitch(storage);
  const store = createConnectorDirectoryStore({ connectors }, storage, userSwitch);
  await userSwitch.switchTo('me');
  await store.getState().refreshInstalled();
  const showToast = vi.fn();
  const { actions, workingSet } = createConnectorFlows({ connectors, store, showToast });
  return { core, userSwitch, showToast, actions, page: workingSet.getState, states: () => store.getState().states };
}

test('a missing prerequisite is asked for once, and a warning does not stop the sign-in', async () => {
  const { core, actions, page, states, showToast } = await setUp({ prereqInput: { label: '路径' } });
  await actions.connect('a');
  expect(page()).toMatchObject({ pathRequest: 'a', phase: { a: 'idle' }, error: { a: '' } });
  await actions.connect('a', undefined, '');
  expect(core.install.mock.calls).toEqual([['a', undefined]]);
  expect(showToast).toHaveBeenCalledWith('技能未同步', 6000);
  expect(states().a?.bound).toBe(true);
});

test('a connect that outlives its user changes nothing, and sends no credential', async () => {
  const { core, userSwitch, actions, states, showToast } = await setUp();
  core.install.mockImplementation(async () => {
    await userSwitch.switchTo('other');
    return { ...STATE, warning: '技能未同步' };
  });
  await actions.connect('a', 'secret');
  expect([core.login.mock.calls, showToast.mock.calls, states()]).toEqual([[], [], {}]);
});

test.each(['a', 'unknown'])('a failed switch of "%s" is taken back', async (id) => {
  const { actions, page, states } = await setUp();
  const switching = actions.setEnabled(id, false);
  expect(states()[id]?.disabled).toBe(true);
  expect(await switching).toBe(false);
  expect(states()).toEqual({ a: STATE });
  expect(page().error[id]).toBe('该连接器正在处理中');
});
