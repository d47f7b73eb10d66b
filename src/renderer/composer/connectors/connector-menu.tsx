import { Plug } from 'lucide-react';
import { connectedConnectorDefinitions } from '#shared/connectors/lists';
import { useConnectorStates } from '../../market/connector-skills.ts';
import { usableConnectors } from '../../store/connectors/selection.ts';
import { useComposerConnectors, useConnectorDirectoryStore } from '../../store/index.ts';
import { lazyComponent } from '../../ui/lazy-component.ts';
import { Menu, SubMenu } from '../../ui/menu.tsx';
import { PickerButton } from '../picker-button.tsx';

const ConnectorItems = lazyComponent(async () => (await import('./connector-items.tsx')).ConnectorItems);

/** The item of the "+" menu. */
export function ConnectorMenu() {
  return (
    <SubMenu icon={<Plug />} label="连接器">
      <ConnectorItems />
    </SubMenu>
  );
}

/** Shows the connectors that go with the next turn, or would after a new sign-in, and opens their menu. */
export function ConnectorStack({ onOpen }: { onOpen(): void }) {
  const selectedIds = useComposerConnectors((state) => state.selectedIds);
  const hasSelection = selectedIds.length > 0;
  // A selection from an earlier run can only be sent once the connectors are known.
  useConnectorStates(hasSelection);
  const names = useConnectorDirectoryStore((state) => {
    const { states, directory, definitions } = state;
    const expired = connectedConnectorDefinitions(states, directory, definitions)
      .filter(({ id }) => selectedIds.includes(id) && states[id]?.needsNewSignIn)
      .map(({ name }) => `${name}（需要重新登录）`);
    return [...usableConnectors(selectedIds, state).map(({ name }) => name), ...expired].join('、');
  });
  if (!names) return null;
  return (
    <Menu
      side="top"
      onOpenChange={(isOpen) => isOpen && onOpen()}
      trigger={
        <PickerButton icon={<Plug />} title={`连接器：${names}`} data-testid="composer-connectors">
          {names}
        </PickerButton>
      }
    >
      <ConnectorItems />
    </Menu>
  );
}
