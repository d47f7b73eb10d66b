/*
 * Lists connectors from three sources on one page: the samples, those set as local and those set
 * as built in. Each is first paired with its column name, and the pairs are then grouped into
 * columns.
 */
import { CONNECTOR_PAGE_TYPE } from '#shared/skills/gallery';
import { SAMPLE_CONNECTORS } from '../../connectors/samples.ts';
import { CONNECTOR_PACKS_PATH } from '../connectors/packs.ts';
import { type GalleryPage, groupColumns } from './page.ts';

export const connectorPage: GalleryPage = {
  pageType: CONNECTOR_PAGE_TYPE,
  pageName: '连接器',
  columns({ origin, control, connectorReleases }) {
    // The address contains the release number, 1 if none is set, so a new release gets a new
    // address.
    const signed = Object.entries(SAMPLE_CONNECTORS).flatMap(([column, sources]) =>
      sources.map(({ id, display }) => ({
        column,
        item: {
          contentId: `connector-${id}`,
          title: display.name,
          contentExtendParam: {
            name: id,
            icon: control.connectorIcons?.[id],
            // The query stands for a download grant, which must stay out of logs.
            packUrl: `${origin}${CONNECTOR_PACKS_PATH}${id}-${connectorReleases[id] ?? 1}.zip?grant=secret-grant`,
            functionDescription: display.description,
            quickPrompts: display.examples.map((zh) => ({ zh })),
          },
        },
      })),
    );
    // Without a pack address, the name is all that identifies such a connector.
    const builtIn = (control.builtInConnectors ?? []).map(({ id, name }) => ({
      column: '内置工具',
      item: { contentId: `connector-${id}`, title: name, contentExtendParam: { name: id } },
    }));
    // These addresses have no release number, so they stay the same when the pack changes.
    const local = (control.localConnectors ?? []).map(({ id, title }) => ({
      column: '我的连接器',
      item: {
        contentId: `connector-${id}`,
        title,
        contentExtendParam: { name: id, packUrl: `${origin}${CONNECTOR_PACKS_PATH}${id}.zip` },
      },
    }));
    return groupColumns([...signed, ...local, ...builtIn]);
  },
};
