/*
 * Renders a searchable menu of switches, either for the agent's tools or for connectors together
 * with the extensions the user added. An extension switch goes through the caller's onToggle, and
 * its row is busy until that has answered and the order has settled. Turning a connector on first
 * makes sure that the extension behind it is enabled in the chat, and only then sends the
 * workbench request. The enabled state itself comes from the props: the component keeps just the
 * query, the error, what is in flight and the delayed set of names used for sorting.
 */
import { Link2, MessageSquare, Settings2 } from 'lucide-react';
import { type ReactNode, use, useEffect, useState } from 'react';
import { useNavigate } from 'react-router';
import {
  type ConnectorId,
  connectorCatalog,
  connectorIds,
} from '../../../shared/connectorCatalog.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { ConnectorLogo } from '../../channels/connectors/ConnectorLogo.tsx';
import {
  matchesConnectorQuery,
  openConnector,
  toggleConnector,
} from '../../channels/connectors/connectors.ts';
import type { ConnectorState, ConnectorStatus } from '../../channels/connectors/connectorStatus.ts';
import { extensionDisplayInfo } from '../../settings/extensions/extensionCards.ts';
import { ExtensionIcon } from '../../settings/icons/OrvaneFeatureIcon.tsx';
import { getExtensionDisplayName } from '../../shell/config/extensionNames.ts';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { SwitchMark } from '../../shell/ui/Switch.tsx';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { addMenuCloseContext } from '../addMenuClose.ts';
import { Picker } from '../pickers/Picker.tsx';
import { PickItem } from '../PickList.tsx';
import { CHANNELS, chooseExtensions, SORVEL } from './extensionList.ts';

/** How long a row keeps its place after its switch: it would slip away under the pointer. */
const SORT_PAUSE_MS = 800;

/**
 * Generic so that onToggle gets back the caller's own entry, with whatever fields it has beyond
 * the configured ones, such as the key of a session.
 */
export interface ExtensionSelectorProps<Entry extends ConfiguredExtension> {
  extensions: readonly Entry[];
  /** Answers false when the extension stays as it was. */
  onToggle: (extension: Entry) => Promise<boolean>;
  emptyMessage: string;
  noResultsMessage: string;
  /** The agent's tools instead of the connectors. */
  toolPicker?: boolean;
  /**
   * When it is left out, every connector counts as not in use and offers to connect instead of
   * showing a switch.
   */
  connectorStatus?: ConnectorStatus;
}

/** The names of the enabled ones, as they were before the last changes. */
function useSettledNames(extensions: readonly ConfiguredExtension[]): ReadonlySet<string> {
  // A string compares by value, so a new array with the same enabled names does not restart the
  // timer below. Callers may build their list anew on each render.
  const names = JSON.stringify(extensions.filter(({ enabled }) => enabled).map(({ name }) => name));
  const [settled, setSettled] = useState(names);
  useEffect(() => {
    // Each change of the names cancels the running timer. Switches at 0 and 500 ms therefore
    // settle together at 1300 ms, not one by one.
    const timer = setTimeout(() => setSettled(names), SORT_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [names]);
  return new Set(JSON.parse(settled) as string[]);
}

/** The switches of what the agent may use, in the composer's menu. */
export function ExtensionSelector<Entry extends ConfiguredExtension>({
  extensions,
  onToggle,
  emptyMessage,
  noResultsMessage,
  toolPicker = false,
  connectorStatus = {},
}: ExtensionSelectorProps<Entry>) {
  const navigate = useNavigate();
  const close = use(addMenuCloseContext);
  const [query, setQuery] = useState('');
  // A list, since several extensions may be switched at the same time. Connectors share one flag
  // instead and go one after the other.
  const [toggling, setToggling] = useState<readonly string[]>([]);
  const [isTogglingConnector, setTogglingConnector] = useState(false);
  const [error, setError] = useState('');
  const settled = useSettledNames(extensions);
  // True while the settled names disagree with the current state. After ledger is switched off it
  // is still in the settled set, so true !== false keeps its row busy until the order catches up.
  const isMoving = ({ name, enabled }: Entry) => settled.has(name) !== enabled;

  async function toggle(extension: Entry): Promise<boolean> {
    const { name } = extension;
    // False here means that this call changed nothing, and switchConnector then reports that the
    // extension could not be enabled.
    if (toggling.includes(name)) return false;
    setToggling((names) => [...names, name]);
    try {
      // The await matters: without it the finally block would clear the busy mark before onToggle
      // has finished.
      return await onToggle(extension);
    } finally {
      setToggling((names) => names.filter((other) => other !== name));
    }
  }

  async function switchConnector(id: ConnectorId, isOn: boolean): Promise<void> {
    const profile = await desktopBridge.orvaneGetProfile();
    if (!profile) throw new Error('请先登录 Orvane。');
    // Sorvel has an extension of its own; the other connectors share the one for channels.
    const backing = extensions.find(({ name }) => name === (id === 'sorvel' ? SORVEL : CHANNELS));
    // Order matters: when the extension cannot be enabled, the connector must stay as it was. An
    // extension that is already on is not toggled, as that would switch it off, and one that is
    // not in the list skips this step. Switching a connector off leaves the extension enabled,
    // since other connectors may use it.
    if (isOn && backing && !backing.enabled && !(await toggle(backing))) {
      throw new Error('无法在当前对话启用连接器，请重试。');
    }
    await toggleConnector(createWorkbenchRequester(profile.username), id, isOn);
  }

  async function changeConnector(id: ConnectorId, isOn: boolean): Promise<void> {
    // Holds for all connectors, so two of them never try to toggle their shared extension at once.
    if (isTogglingConnector) return;
    setError('');
    setTogglingConnector(true);
    try {
      await switchConnector(id, isOn);
    } catch (failure) {
      setError(getErrorMessage(failure) || '切换连接器失败，请重试。');
    } finally {
      setTogglingConnector(false);
    }
  }

  // The order follows the settled names while the switches show the current state, which is why a
  // row changes at once but moves later.
  const shown = chooseExtensions(extensions, toolPicker ? 'tools' : 'connectors', query, settled);
  const isInUse = (id: ConnectorId) =>
    connectorStatus[id] === 'connected' || connectorStatus[id] === 'paused';
  // Connectors in use come first. The sort is stable, so both groups keep the order of the
  // catalog, and it works on the copy made by filter, leaving the shared connectorIds untouched.
  const connectors = toolPicker
    ? []
    : connectorIds
        .filter((id) => matchesConnectorQuery(id, query))
        .sort((a, b) => Number(isInUse(b)) - Number(isInUse(a)));
  const channels = extensions.find(({ name }) => name === CHANNELS);
  // The extension for channels is left out of the shown list, so it gets a row of its own as soon
  // as a connector that needs it is connected. A paused one is not enough.
  const hasChannels = connectors.some(
    (id) => id !== 'sorvel' && connectorStatus[id] === 'connected',
  );
  // The row for channels needs no check here: it appears only when there is a connected connector,
  // and then the list is not empty.
  const isEmpty = shown.length === 0 && connectors.length === 0;

  return (
    <Picker
      label={toolPicker ? '工具开关' : '连接器'}
      search={{
        label: toolPicker ? '搜索工具' : '搜索连接器',
        query,
        change: setQuery,
        entersFirst: false,
      }}
      status={isEmpty ? (query.trim() ? noResultsMessage : emptyMessage) : undefined}
      footer={
        <>
          <ErrorLine text={error} />
          <PickItem
            onClick={() => {
              close?.();
              void navigate(toolPicker ? '/skills' : '/apps?tab=connectors');
            }}
          >
            <Settings2 aria-hidden />
            {toolPicker ? '管理技能' : '管理连接器'}
          </PickItem>
        </>
      }
    >
      {connectors.map((id) => (
        <ConnectorRow
          key={id}
          id={id}
          state={connectorStatus[id]}
          isBusy={isTogglingConnector}
          open={() => {
            close?.();
            openConnector(id);
          }}
          toggle={(isOn) => void changeConnector(id, isOn)}
        />
      ))}
      {channels && hasChannels && !query.trim() && (
        <li>
          <SwitchItem
            label="当前对话 · 办公与微信"
            icon={<MessageSquare aria-hidden className="mx-0.5" />}
            variant="connector"
            checked={channels.enabled}
            isBusy={toggling.includes(CHANNELS)}
            onClick={() => void toggle(channels)}
          />
        </li>
      )}
      {shown.map((extension) => {
        const { name, enabled } = extension;
        const label = getExtensionDisplayName(extension);
        return (
          <li key={name}>
            <SwitchItem
              label={label}
              title={extensionDisplayInfo(extension).description || name}
              icon={
                toolPicker ? (
                  <ExtensionIcon name={name} />
                ) : (
                  <ConnectorLogo name={name} label={label} custom className="size-5" />
                )
              }
              variant={toolPicker ? 'default' : 'connector'}
              checked={enabled}
              isBusy={toggling.includes(name) || isMoving(extension)}
              onClick={() => void toggle(extension)}
            />
          </li>
        );
      })}
    </Picker>
  );
}

interface SwitchItemProps {
  label: string;
  title?: string;
  icon?: ReactNode;
  variant: 'default' | 'connector';
  checked: boolean;
  /** Stays reachable, so that the keyboard keeps its place. */
  isBusy: boolean;
  onClick: () => void;
}

/** A row that is a switch as a whole. */
function SwitchItem({ label, title, icon, variant, checked, isBusy, onClick }: SwitchItemProps) {
  return (
    <PickItem
      role="switch"
      aria-checked={checked}
      aria-disabled={isBusy}
      title={title}
      className="aria-disabled:cursor-wait aria-disabled:opacity-60"
      onClick={() => {
        // The attribute aria-disabled does not stop clicks, so the press has to be ignored here.
        if (!isBusy) onClick();
      }}
    >
      {icon}
      <span className="flex-1 truncate">{label}</span>
      <SwitchMark variant={variant} checked={checked} />
    </PickItem>
  );
}

interface ConnectorRowProps {
  id: ConnectorId;
  state: ConnectorState | undefined;
  isBusy: boolean;
  open: () => void;
  toggle: (isOn: boolean) => void;
}

/**
 * The row has two targets: the name opens the connector, and a switch beside it appears only for a
 * connected or paused one. An expired connector has no switch and offers to reconnect.
 */
function ConnectorRow({ id, state, isBusy, open, toggle }: ConnectorRowProps) {
  const { title, description } = connectorCatalog[id];
  const isInUse = state === 'connected' || state === 'paused';
  return (
    <li className="flex items-center">
      <PickItem className="flex-1" title={description} onClick={open}>
        <ConnectorLogo name={id} className="size-5" />
        <span className="flex-1 truncate">{title}</span>
        {!isInUse && (
          <>
            <small className="text-xs text-text-secondary">
              {state === 'expired' ? '重新连接' : '连接'}
            </small>
            <Link2 aria-hidden />
          </>
        )}
      </PickItem>
      {isInUse && (
        <PickItem
          role="switch"
          aria-label={`启用${title}`}
          aria-checked={state === 'connected'}
          aria-disabled={isBusy}
          className="w-auto aria-disabled:cursor-wait aria-disabled:opacity-60"
          onClick={() => {
            // The wanted state is passed on, not a flip: paused gives true, connected gives false.
            if (!isBusy) toggle(state !== 'connected');
          }}
        >
          <SwitchMark variant="connector" checked={state === 'connected'} />
        </PickItem>
      )}
    </li>
  );
}
