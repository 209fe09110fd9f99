/*
 * Lists the external services that can be connected, followed by the user's own extensions, and
 * puts the connector part of the skill market below them. The query narrows both lists here and is
 * passed on to the market, which searches for itself. A catalogue tile opens its connector, while
 * a tile for an own extension leads to the extensions screen. Both kinds share `ServiceTile` and
 * differ in logo, sign, status text and click handler.
 */
import { ArrowRight, Plus, SearchX } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { useNavigate } from 'react-router';
import { connectorCatalog, connectorIds } from '../../../shared/connectorCatalog.ts';
import { ConnectorLogo } from '../../channels/connectors/ConnectorLogo.tsx';
import {
  isUserExtension,
  matchesConnectorQuery,
  openConnector,
} from '../../channels/connectors/connectors.ts';
import {
  type ConnectorState,
  useConnectorStatus,
} from '../../channels/connectors/connectorStatus.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { getExtensionDisplayName } from '../../shell/config/extensionNames.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { extensionDisplayInfo } from '../extensions/extensionCards.ts';
import { SkillMarket } from '../skills/SkillMarket.tsx';

const stateLabels: Readonly<Record<ConnectorState, string>> = {
  connected: '已连接',
  paused: '已暂停',
  expired: '授权已失效 · 重新连接',
};

export function ConnectorsTab({ query }: { query: string }) {
  const navigate = useNavigate();
  const { extensionsList } = useConfig();
  const status = useConnectorStatus(true);
  // Used for the own extensions alone; the catalogue matcher and the market receive the query as
  // it was typed.
  const wanted = query.trim().toLowerCase();
  const connectors = connectorIds.filter((id) => matchesConnectorQuery(id, query));
  // Filters and maps in one pass, so the title and description that are searched are the same ones
  // the tile shows. With the query " FILES ", `wanted` is "files", and an extension described as
  // "Local files" is kept; a miss gives an empty array, which `flatMap` drops.
  const own = extensionsList.filter(isUserExtension).flatMap((extension) => {
    const title = getExtensionDisplayName(extension);
    const { description } = extensionDisplayInfo(extension);
    const isFound = `${title} ${description}`.toLowerCase().includes(wanted);
    return isFound ? [{ ...extension, title, description }] : [];
  });

  // The empty state depends on the sum of both lists. The market stands outside that choice, so it
  // is rendered even when nothing here matches.
  return (
    <div className="grid gap-6">
      {connectors.length + own.length === 0 ? (
        <EmptyState icon={SearchX} title="没有匹配的本机连接器" className="py-16" />
      ) : (
        <ul
          aria-label="外部服务"
          className="grid grid-cols-[repeat(auto-fill,minmax(264px,1fr))] gap-3"
        >
          {connectors.map((id) => {
            const { title, description, action } = connectorCatalog[id];
            // Without a state the tile shows the catalogue's `action` text instead of a label.
            // Only `connected` changes the sign: paused and expired connectors keep the plus and
            // are told apart by their status text.
            const state = status[id];
            return (
              <ServiceTile
                key={id}
                label={`打开${title}`}
                logo={<ConnectorLogo name={id} />}
                title={title}
                description={description}
                sign={
                  state === 'connected' ? (
                    <kindIcons.connector className="text-text-success" />
                  ) : (
                    <Plus />
                  )
                }
                status={state ? stateLabels[state] : action}
                onClick={() => openConnector(id)}
              />
            );
          })}
          {own.map(({ name, title, description, enabled }) => (
            <ServiceTile
              key={name}
              label={`管理${title}`}
              logo={<ConnectorLogo name={name} label={title} custom />}
              title={title}
              description={description}
              sign={<ArrowRight />}
              status={`${enabled ? '已启用' : '已停用'} · MCP`}
              onClick={() => void navigate('/extensions')}
            />
          ))}
        </ul>
      )}
      <SkillMarket connectorsOnly externalQuery={query} />
    </div>
  );
}

interface ServiceTileProps {
  /**
   * Becomes the button's accessible name in place of its visible content, which is why the status
   * has to be linked separately.
   */
  label: string;
  logo: ReactNode;
  title: string;
  description: string;
  /**
   * Decoration only: it is hidden from assistive technology, so whatever it means must also be
   * said in `status`.
   */
  sign: ReactNode;
  status: string;
  onClick: () => void;
}

function ServiceTile({ label, logo, title, description, sign, status, onClick }: ServiceTileProps) {
  // Many tiles share the page, so each needs an id of its own for `aria-describedby` to point at
  // its own status line.
  const statusId = useId();
  return (
    <li className="grid">
      <button
        type="button"
        aria-label={label}
        aria-describedby={statusId}
        title={description}
        className="flex items-start gap-3 rounded-lg border px-4 py-3 text-left text-sm hover:bg-background-secondary"
        onClick={onClick}
      >
        {logo}
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-1">
            <b className="min-w-0 flex-1 truncate text-md">{title}</b>
            <span aria-hidden className="text-text-tertiary [&_svg]:size-4 [&_svg]:stroke-[1.75]">
              {sign}
            </span>
          </span>
          <span className="line-clamp-2 text-pretty text-text-secondary">{description}</span>
          <span id={statusId} className="mt-1.5 block text-xs text-text-secondary">
            {status}
          </span>
        </span>
      </button>
    </li>
  );
}
