/*
 * Draws the panel of a space's outside accounts beside a chat, with a search, a status filter, the
 * chat's reference account and buttons for connecting services. The accounts come from the
 * operations store; OpsPanel joins them with the stored notes into list rows, and the search works
 * on those rows. Opening a row puts its key into OpsPanel's state, which hides the list and draws
 * the account's details instead. Saving notes there raises a counter, and that makes the list read
 * the notes again.
 */
import { RefreshCw, SearchX, X } from 'lucide-react';
import { memo, useDeferredValue, useMemo, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import type { ConnectorId } from '../../../shared/connectorCatalog.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { SearchField } from '../../shell/ui/SearchField.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { useFocusKept } from '../../shell/ui/useFocusKept.ts';
import { TaskCenterButtons } from '../../team/board/TaskCenterButtons.tsx';
import { openConnector } from '../connectors/connectors.ts';
import { formatMatrixTime } from '../matrix/matrixRecords.ts';
import type { OpsDirectory, OpsSpace } from './accountDirectory.ts';
import {
  refreshOpsStore,
  setReferenceAccount,
  useOpsDirectory,
  useOpsStore,
} from './operationsStore.ts';
import type { OpsAccountRow, OpsStatus } from './opsAccounts.ts';
import { OpsAccountDetail } from './OpsAccountDetail.tsx';
import { describeCounts, filterAccounts, listAccount, type ListedAccount } from './opsList.ts';
import { readOpsProfileNotes } from './opsNotes.ts';
import { OpsRowIcon, OpsStatusBadge } from './OpsParts.tsx';

export interface AccountPanelProps {
  /** The chat beside which it stands; empty without one. */
  sessionId: string;
  /** Puts a text into that chat's text box as a quotation. */
  quote?: ((text: string) => void) | undefined;
}

/** The outside accounts of the current space. Nothing where the panel is not installed. */
export function AccountPanel({ sessionId, quote }: AccountPanelProps) {
  // The check stands in a component of its own, so OpsPanel can rely on having a space, and its
  // directory hook does not run where there is nothing to show.
  const { space, installed } = useOpsStore();
  if (!space || !installed) return null;
  // Another space or chat gives another key and so a fresh panel: no opened account or search text
  // is carried over. As a JSON array the two parts cannot run together; "a" with "bc" differs from
  // "ab" with "c".
  const key = JSON.stringify([space.key, sessionId]);
  return <OpsPanel key={key} space={space} sessionId={sessionId} quote={quote} />;
}

/**
 * One shared array for the time before the directory is there. A new [] at each render would make
 * the memo below run each time.
 */
const NO_ACCOUNTS: OpsDirectory['accounts'] = [];

function OpsPanel({ space, sessionId, quote }: AccountPanelProps & { space: OpsSpace }) {
  const { directory, targets, loading } = useOpsDirectory();
  // Holds the key and not the row, so the details show the new row after a refresh. The empty text
  // means that none is open, and an account that is gone from the directory leads back to the list
  // in the same way.
  const [opened, setOpened] = useState('');
  // The number itself is not shown or sent; its change alone tells the memo below that the stored
  // notes are different now.
  const [saves, setSaves] = useState(0);
  const panel = useFocusKept<HTMLDivElement>(loading);
  const list = useRef<HTMLDivElement>(null);
  const accounts = directory?.accounts ?? NO_ACCOUNTS;
  // Reads the stored notes of each account, which is why it runs only for new accounts, another
  // space or a save, and not whenever the panel is drawn.
  const listed = useMemo(
    () => accounts.map((row) => listAccount(row, readOpsProfileNotes(space, row))),
    // oxlint-disable-next-line react/exhaustive-deps -- a save changes what is read
    [accounts, space, saves],
  );
  const row = accounts.find(({ key }) => key === opened);

  // Gives the focus back to the button from which the details were opened. The row is still the
  // one of the current render, although the state has just been cleared, and its button can be
  // found because the list was hidden and not removed. The key is escaped since it goes into a
  // selector. If the row no longer passes the filter, there is no button and the focus is not
  // moved.
  function closeDetails(): void {
    setOpened('');
    const button = row && list.current?.querySelector(`[data-account="${CSS.escape(row.key)}"]`);
    // The list is there again with the next frame.
    if (button instanceof HTMLElement) requestAnimationFrame(() => button.focus());
  }

  // The list stays mounted behind the details, so its search text and status filter are still
  // there on the way back. The details get the account's key, so another account starts with its
  // own notes.
  return (
    <div ref={panel} tabIndex={-1} className="flex min-h-0 flex-1 flex-col text-sm outline-none">
      <div
        ref={list}
        hidden={row !== undefined}
        className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]"
      >
        <div className="@container grid grid-cols-1 gap-4 py-4 pr-2 pl-4">
          <PanelHeader space={space} directory={directory} loading={loading} />
          <Reference
            row={targets.get(sessionId)}
            onClear={() => setReferenceAccount(space, sessionId)}
          />
          <AccountList listed={listed} isKnown={directory !== undefined} onOpen={setOpened} />
          <ConnectServices sessionId={sessionId} />
          <section aria-labelledby="ops-work" className="grid gap-2">
            <h3 id="ops-work" className="font-semibold">
              运营工作
            </h3>
            <TaskCenterButtons quote={quote} />
          </section>
        </div>
      </div>
      {row && (
        <OpsAccountDetail
          key={row.key}
          row={row}
          space={space}
          sessionId={sessionId}
          quote={quote}
          selected={targets.get(sessionId)?.key === row.key}
          back={closeDetails}
          save={() => setSaves((count) => count + 1)}
        />
      )}
    </div>
  );
}

interface PanelHeaderProps {
  space: OpsSpace;
  directory: OpsDirectory | undefined;
  loading: boolean;
}

function PanelHeader({ space, directory, loading }: PanelHeaderProps) {
  // Holds the names of what could not be read, which are joined into one sentence: A and B give
  // "A、B暂时无法读取，请刷新。". The accounts that are in the directory are listed all the same. While
  // loading, the time of the last refresh gives way to a status text, and the button is disabled
  // so that it cannot start a second refresh.
  const errors = directory?.errors ?? [];
  return (
    <header className="grid gap-2">
      <div className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <h2 className="text-md font-semibold">账号与运营</h2>
          <p className="truncate text-xs text-text-secondary tabular-nums" title={space.name}>
            {space.name}
            {directory && !loading && ` · ${formatMatrixTime(directory.syncedAtMs / 1_000)} 刷新`}
            {loading && <output> · 正在核对授权状态…</output>}
          </p>
        </div>
        <IconButton label="刷新账号" disabled={loading} onClick={() => void refreshOpsStore()}>
          {loading ? <Spinner /> : <RefreshCw aria-hidden />}
        </IconButton>
      </div>
      <ErrorLine text={errors.length > 0 ? `${errors.join('、')}暂时无法读取，请刷新。` : ''} />
    </header>
  );
}

/**
 * Draws nothing for a chat without a reference account. Clearing calls setReferenceAccount without
 * a row key, the same way in which the details take the reference back.
 */
function Reference({ row, onClear }: { row: OpsAccountRow | undefined; onClear: () => void }) {
  if (!row) return null;
  const text = `参考 · ${row.platform} · ${row.name}`;
  return (
    <div className="flex items-center gap-2 rounded-lg border bg-background-primary py-1.5 pr-1.5 pl-3">
      <span className="min-w-0 flex-1 truncate" title={text}>
        {text}
      </span>
      <IconButton size="sm" label="取消参考账号" onClick={onClear}>
        <X aria-hidden />
      </IconButton>
    </div>
  );
}

interface AccountListProps {
  listed: readonly ListedAccount[];
  /** The accounts were read. */
  isKnown: boolean;
  onOpen: (key: string) => void;
}

const ALL = '全部状态';

/**
 * Until the accounts have been read, neither the count nor the empty message appears, so a list
 * that is still loading does not claim to have no accounts.
 */
function AccountList({ listed, isKnown, onOpen }: AccountListProps) {
  const [query, setQuery] = useState('');
  const [status, setStatus] = useState<OpsStatus | ''>('');
  const found = useMemo(() => filterAccounts(listed, query, status), [listed, query, status]);
  // A thousand rows are drawn bit by bit, while the user types on.
  const shown = useDeferredValue(found);
  // While the deferred result is the same, the memo returns the same elements, and a key press
  // need not go through all rows. The count and the empty message use the undeferred result, so
  // they may be ahead of the rows for a moment.
  const rows = useMemo(
    () =>
      shown.map((account) => (
        <AccountRow key={account.row.key} account={account} onOpen={onOpen} />
      )),
    [shown, onOpen],
  );
  // Offers only statuses that occur in the whole list, not just among the accounts found, so one
  // can change from one status to another directly.
  const statuses = new Set(listed.map(({ row }) => row.status));
  // Keeps the chosen status on offer when a refresh leaves no account with it. Otherwise the
  // filter would still apply, but the select would have no option for its value.
  if (status) statuses.add(status);
  return (
    <section aria-label="账号" className="grid grid-cols-1 gap-2">
      <div className="flex gap-2">
        <SearchField
          className="w-auto min-w-0 flex-1"
          label="搜索账号"
          placeholder="账号、品牌、负责人"
          value={query}
          onChange={setQuery}
        />
        <Select
          aria-label="授权状态"
          className="h-8 w-28 text-sm"
          value={status}
          options={[
            { value: '', label: ALL },
            ...[...statuses].map((value) => ({ value, label: value })),
          ]}
          onValueChange={setStatus}
        />
      </div>
      {isKnown && (
        <output className="text-xs text-text-secondary tabular-nums">
          {describeCounts(found)}
        </output>
      )}
      {isKnown && found.length === 0 && <EmptyState icon={SearchX} title="没有符合条件的账号。" />}
      {found.length > 0 && (
        <ul className="overflow-hidden rounded-lg border bg-background-primary">{rows}</ul>
      )}
    </section>
  );
}

interface AccountRowProps {
  account: ListedAccount;
  onOpen: (key: string) => void;
}

/** Each refresh brings all accounts anew, and hardly one of them looks different. */
function looksTheSame({ account: one }: AccountRowProps, { account: other }: AccountRowProps) {
  // A field newly drawn in the row has to be compared here too, or the row keeps its old value
  // after a refresh. The onOpen callback is left out, which works because the panel passes a state
  // setter, and that stays the same function for as long as the panel lives.
  return (
    one.title === other.title &&
    one.subtitle === other.subtitle &&
    one.row.key === other.row.key &&
    one.row.status === other.row.status
  );
}

/**
 * The data-account attribute on the button is what closeDetails searches for when it returns the
 * focus, so the two have to change together.
 */
const AccountRow = memo(function AccountRow({ account, onOpen }: AccountRowProps) {
  const { row, title, subtitle } = account;
  return (
    // A space can have hundreds of accounts; only those in sight are laid out.
    <li className="[contain-intrinsic-size:auto_53px] [content-visibility:auto] not-first:border-t">
      <button
        type="button"
        data-account={row.key}
        className="flex w-full items-center gap-3 px-3 py-1.5 text-left -outline-offset-2 hover:bg-background-secondary"
        onClick={() => onOpen(row.key)}
      >
        <OpsRowIcon row={row} />
        <span className="grid min-w-0 flex-1">
          <span className="truncate" title={title}>
            {title}
          </span>
          <span className="truncate text-xs text-text-secondary" title={subtitle}>
            {subtitle}
          </span>
        </span>
        <OpsStatusBadge status={row.status} />
      </button>
    </li>
  );
}, looksTheSame);

/**
 * These open a connector directly; the two destinations that are pages of the app are added in
 * ConnectServices.
 */
const services: readonly { label: string; connector: ConnectorId }[] = [
  { label: '微信公众号', connector: 'wechat-publisher' },
  { label: '企业微信', connector: 'wecom-documents' },
];

function ConnectServices({ sessionId }: { sessionId: string }) {
  const navigate = useNavigate();
  // Travels with the navigation to the connectors page and names the chat from which the user
  // came. The other buttons do not pass it on.
  const state = { sourceSession: sessionId };
  // The label also serves as the React key, so no two buttons may have the same one.
  const buttons = [
    ...services.map(({ label, connector }) => ({ label, act: () => openConnector(connector) })),
    { label: '矩阵运营', act: () => navigate('/matrix') },
    { label: '更多连接器', act: () => navigate('/apps?tab=connectors', { state }) },
  ];
  return (
    <section aria-labelledby="ops-services" className="grid gap-2">
      <h3 id="ops-services" className="font-semibold">
        连接服务
      </h3>
      <div className="flex flex-wrap gap-2">
        {buttons.map(({ label, act }) => (
          <Button key={label} variant="outline" size="sm" onClick={act}>
            {label}
          </Button>
        ))}
      </div>
    </section>
  );
}
