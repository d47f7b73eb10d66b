import { expect, test, vi } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import type { ConnectorDefinition, ConnectorState } from '#shared/connectors/connectors';
import { ZarnError } from '#shared/lib/errors';
import { createConnectorDirectoryStore } from '../store/connectors/directory-store.ts';
import { UserSwitch } from '../store/user-switch.ts';
import { createConnectorFlows } from './flows.ts';

const STATE: ConnectorState = { id: 'a', installed: true, bound: false, prereqReady: false };

async function setUp(definition: Partial<ConnectorDefinition> = {}) {
  const core = {
    definitions: async () => [{ id: 'a', name: '甲', ...definition }],
    loadDirectory: () => Promise.reject(new Error('offline')),
    list: async () => [STATE],
    install: vi.fn(async (): Promise<ConnectorState> => ({ ...STATE, warning: '技能未同步' })),
    login: vi.fn(async () => ({ ...STATE, bound: true })),
    cancel: vi.fn(async () => {}),
    checkUpdate: vi.fn(async () => ({ ...STATE, warning: '新版本 2', newVersion: '2' })),
    setEnabled: () => Promise.reject(new Error('该连接器正在处理中')),
  };
  const connectors = core as Partial<ZarnApi['connectors']> as ZarnApi['connectors'];
  const storage = { getItem: () => null, setItem() {}, removeItem() {} };
  const userSwitch = new UserSwitch(storage);
  const store = createConnectorDirectoryStore({ connectors }, storage, userSwitch);
  await userSwitch.switchTo('me');
  await store.getState().refreshInstalled();
  const showToast = vi.fn();
  const { actions, workingSet, openPage } = createConnectorFlows({ connectors, store, showToast });
  return { core, userSwitch, showToast, actions, openPage, page: workingSet.getState, shared: store.getState };
}

test('a missing prerequisite is asked for once, and a warning does not stop the sign-in', async () => {
  const { core, actions, page, shared, showToast } = await setUp({ prereqInput: { label: '路径' } });
  await actions.connect('a');
  expect(page()).toMatchObject({ pathRequest: 'a', error: { a: '' } });
  expect(shared().phase).toEqual({ a: 'idle' });
  await actions.connect('a', undefined, '');
  expect(core.install.mock.calls).toEqual([['a', undefined]]);
  expect(showToast).toHaveBeenCalledWith('技能未同步', 6000);
  expect(shared().states.a?.bound).toBe(true);
});

test('a prompt does not take the place of the one into which the user is typing', async () => {
  const { actions, page } = await setUp({ credentialInput: { label: '' } });
  actions.setPathRequest('b');
  await actions.connect('a');
  expect(page()).toMatchObject({ credentialRequest: undefined, pathRequest: 'b' });
  actions.setPathRequest(undefined);
  expect(page()).toMatchObject({ credentialRequest: 'a', pathRequest: undefined });
  actions.setCredentialRequest(undefined);
  expect(page().credentialRequest).toBeUndefined();
});

test('a connect that outlives its user changes nothing, and sends no credential', async () => {
  const { core, userSwitch, actions, shared, showToast } = await setUp();
  core.install.mockImplementation(async () => {
    await userSwitch.switchTo('other');
    return { ...STATE, warning: '技能未同步' };
  });
  await actions.connect('a', 'secret');
  expect([core.login.mock.calls, showToast.mock.calls, shared().states, shared().phase]).toEqual([[], [], {}, {}]);
});

test('a failure is shown, after the page has closed as a toast, unless the user cancelled', async () => {
  const { core, actions, openPage, page, showToast } = await setUp();
  const closePage = openPage();
  core.login.mockRejectedValue(new Error('授权被拒绝'));
  await actions.connect('a');
  closePage();
  await actions.connect('a');
  core.login.mockRejectedValue(new ZarnError('连接器操作已取消', 'CONNECTOR_CANCELLED'));
  await actions.connect('a');
  expect(page().error.a).toBe('');
  const failures = showToast.mock.calls.map(([text]) => text).filter((text) => text !== '技能未同步');
  expect(failures).toEqual(['「甲」操作失败：授权被拒绝']);
});

test('a sign-in that was left waiting by a reload gives way to a new one', async () => {
  const { core, actions, page, shared } = await setUp({ installationSource: 'package' });
  core.install.mockRejectedValueOnce(new ZarnError('该连接器正在处理中', 'CONNECTOR_BUSY'));
  await actions.connect('a');
  expect(core.cancel.mock.calls).toEqual([['a']]);
  expect([shared().states.a?.bound, page().error.a]).toEqual([true, '']);
});

test('connecting again activates a new version, and keeps the sign-in', async () => {
  const { core, actions, page, shared } = await setUp({
    installationSource: 'package',
    credentialInput: { label: '' },
  });
  await actions.checkUpdate('a');
  expect(page().update.a).toEqual({ text: '新版本 2', newVersion: '2' });
  core.install.mockResolvedValue({ ...STATE, bound: true, packageVersion: '2' });
  await actions.connect('a');
  expect(shared().states.a?.packageVersion).toBe('2');
  expect([core.login.mock.calls, page().credentialRequest, page().update.a]).toEqual([[], undefined, undefined]);
});

test('a failed update check is a notice, unless it gave way to another operation', async () => {
  const { core, actions, page } = await setUp();
  core.checkUpdate.mockRejectedValueOnce(new ZarnError('该连接器正在处理中', 'CONNECTOR_BUSY'));
  await actions.checkUpdate('a');
  expect([page().error.a, page().update.a]).toEqual([undefined, undefined]);
  core.checkUpdate.mockRejectedValueOnce(new Error('请先解绑后更新'));
  await actions.checkUpdate('a');
  expect([page().error.a, page().update.a?.text]).toEqual([undefined, '检查更新失败：请先解绑后更新']);
});

test.each(['a', 'unknown'])('a failed switch of "%s" is taken back', async (id) => {
  const { actions, page, shared } = await setUp();
  const switching = actions.setEnabled(id, false);
  expect(shared().states[id]?.disabled).toBe(true);
  expect(await switching).toBe(false);
  expect(shared().states).toEqual({ a: STATE });
  expect(page().error[id]).toBe('该连接器正在处理中');
});
