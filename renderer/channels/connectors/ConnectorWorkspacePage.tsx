/*
 * Lays out a connector's dialog as two tabs, one to work with documents or the archive and one to
 * manage the accounts behind them. The directory's accounts are narrowed to the connector's
 * platform, and from these one is selected and handed to `render`. The parent owns the tab and the
 * explicit choice of account; this page only remembers which account it showed last. Changes to
 * connections are sent through `request` and then announced, so that whatever shows them can read
 * them again.
 */
import { ArrowLeft, TriangleAlert } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import type { ChannelAccount } from '../../../shared/channelAccounts.ts';
import { connectorCatalog } from '../../../shared/connectorCatalog.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { useStore } from '../../lib/store.ts';
import { configKeyOf } from '../../shell/config/builtinExtensions.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { DialogDescription, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../shell/ui/Tabs.tsx';
import { useFocusKept } from '../../shell/ui/useFocusKept.ts';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { createActionRunner } from '../actionRunner.ts';
import { ChannelAccountList } from './ChannelAccountList.tsx';
import type { ChannelDirectory } from './channelDirectory.ts';
import { ConnectorHeading } from './ConnectorHeading.tsx';
import { notifyChannelAccountsChanged } from './connectors.ts';
import { WeComArchivePanel } from './weCom/WeComArchivePanel.tsx';
import { WeComConnectionPanel } from './weCom/WeComConnectionPanel.tsx';

export type WorkspaceConnectorId = 'wecom-documents' | 'wecom-archive';
export type WorkspaceTab = 'workspace' | 'accounts';

interface ConnectorWorkspacePageProps {
  id: WorkspaceConnectorId;
  page: WorkspaceTab;
  /** Which account the workspace is to work on; without one it is the first that works. */
  accountKey: string | undefined;
  /** Asks the workbench area `publishing`. */
  request: WorkbenchRequester;
  directory: ChannelDirectory;
  onPage: (page: WorkspaceTab) => void;
  onSelect: (accountKey: string | undefined) => void;
  onBack: () => void;
  backLabel: string;
  /** The workspace of `wecom-documents`, for the account that is selected. */
  render: (account: ChannelAccount | undefined) => ReactNode;
}

/** The content of a dialog: a connector's workspace, and the accounts that it works on. */
export function ConnectorWorkspacePage(props: ConnectorWorkspacePageProps) {
  const { id, page, accountKey, request, directory, onPage, onBack, backLabel, render } = props;
  const { title, description, platform } = connectorCatalog[id];
  // The directory may hold accounts of several platforms; all that follows, including the count of
  // broken ones, concerns this connector's platform only.
  const accounts = directory.accounts.filter((account) => account.platform === platform);
  const connected = accounts.filter(({ state }) => state === 'connected');
  // Counts each account that is in any state but `connected`: of three accounts with two
  // connected, one needs attention, and the header offers a way to it.
  const broken = accounts.length - connected.length;
  // Searches all accounts of the platform, not just the connected ones, so an account that expires
  // while it is in use is still found.
  const find = (wanted: string | undefined) => accounts.find(({ key }) => key === wanted);
  // The key of the account that was last selected. It matters when the parent names none: with 甲
  // shown, a newly connected 乙 at the head of the list changes nothing, because 甲 is found before
  // `connected[0]` is tried. An explicit `accountKey` has no such fallback: if it is not in the
  // list, nothing is selected, and no other account silently takes its place.
  const [shown, setShown] = useState<string>();
  // Another account that is connected meanwhile, or comes first, must not take away what was typed.
  const selected = accountKey ? find(accountKey) : (find(shown) ?? connected[0]);
  // Updated during rendering; the comparison ends the repetition once both keys agree. When the
  // selection is lost, the old key stays remembered, so the account is chosen again if it returns
  // before another one was selected.
  if (selected && selected.key !== shown) setShown(selected.key);
  // Turns true at the first visit to the accounts tab and stays so. Until then its content is not
  // mounted, and the connection panel in it does no work; afterwards it is kept even while hidden.
  const [hasShownAccounts, setShownAccounts] = useState(false);
  if (page === 'accounts' && !hasShownAccounts) setShownAccounts(true);

  return (
    <Tabs
      value={page}
      onValueChange={onPage}
      className="@container flex min-h-0 flex-1 flex-col gap-4"
    >
      <header className="grid gap-2">
        <Button
          variant="ghost"
          size="sm"
          className="-mt-2 -ml-3 justify-self-start"
          onClick={onBack}
        >
          <ArrowLeft aria-hidden />
          {backLabel}
        </Button>
        <div className="flex flex-wrap items-end gap-x-3 gap-y-2">
          <div className="mr-auto grid gap-1">
            <DialogTitle>
              <ConnectorHeading id={id} />
            </DialogTitle>
            <DialogDescription>{description}</DialogDescription>
          </div>
          {page !== 'accounts' && broken > 0 && (
            <Button variant="outline" size="sm" onClick={() => onPage('accounts')}>
              <TriangleAlert aria-hidden className="text-text-warning" />
              {broken} 个账号的授权需要处理
            </Button>
          )}
          <TabsList aria-label={`${title}导航`}>
            <TabsTrigger value="workspace">
              {id === 'wecom-documents' ? '浏览与导入' : '同步与检索'}
            </TabsTrigger>
            <TabsTrigger value="accounts">账号授权</TabsTrigger>
          </TabsList>
        </div>
      </header>
      <TabsContent
        value="accounts"
        // Credentials that are being typed and a scan under way outlive a look at the workspace.
        keepMounted={hasShownAccounts}
        className="-mx-6 min-h-0 flex-1 overflow-y-auto px-6"
      >
        <AccountsTab {...props} accounts={accounts} />
      </TabsContent>
      <TabsContent
        value="workspace"
        // What was found or typed there outlives a look at the accounts.
        keepMounted
        className="-mx-6 flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto px-6"
      >
        {id === 'wecom-archive' ? (
          <WeComArchivePanel request={request} />
        ) : (
          <>
            <AccountBar {...props} connected={connected} selected={selected} />
            {accountKey && !selected ? (
              directory.loading && (
                <output className="text-text-secondary">正在确认所选账号的授权…</output>
              )
            ) : (
              <div key={selected?.key} className="min-h-0 flex-1">
                {render(selected)}
              </div>
            )}
          </>
        )}
      </TabsContent>
    </Tabs>
  );
}

interface AccountBarProps extends ConnectorWorkspacePageProps {
  connected: readonly ChannelAccount[];
  selected: ChannelAccount | undefined;
}

/** Which account the documents are read with. */
function AccountBar({
  connected,
  selected,
  accountKey,
  directory,
  onPage,
  onSelect,
}: AccountBarProps) {
  // An account can be selected without being usable, for instance after it expired. The select
  // then gets `null`, since its options hold connected accounts only, and the notice below asks
  // for a connection. While the directory is loading, that notice is held back.
  const isUsable = selected?.state === 'connected';
  const openAccounts = () => onPage('accounts');
  return (
    <>
      {connected.length > 0 && (
        <div className="flex flex-wrap items-center gap-2">
          当前账号
          <Select
            aria-label="当前授权账号"
            className="h-8 w-64 text-sm"
            placeholder="选择有效账号"
            value={isUsable ? selected.key : null}
            options={connected.map(({ key, name, authorization }) => ({
              value: key,
              label: `${name} · ${authorization === 'scan' ? '扫码' : '本机'}`,
            }))}
            onValueChange={onSelect}
          />
          <Button variant="ghost" size="sm" onClick={openAccounts}>
            管理账号
          </Button>
        </div>
      )}
      {!directory.loading && !isUsable && (
        <div className="flex flex-wrap items-center justify-between gap-2 rounded-lg border px-3 py-2">
          {accountKey ? '所选账号的授权不可用。' : '连接账号后可使用完整功能。'}
          <Button size="sm" onClick={openAccounts}>
            连接账号
          </Button>
        </div>
      )}
    </>
  );
}

/**
 * The tab that lists the accounts, removes them and holds the form to connect one. It changes no
 * list itself: after a removal it announces the change and relies on the directory to deliver the
 * new accounts.
 */
function AccountsTab({
  id,
  accounts,
  accountKey,
  request,
  directory,
  onPage,
  onSelect,
}: ConnectorWorkspacePageProps & { accounts: readonly ChannelAccount[] }) {
  // Points at the connection panel, so that `open` can bring it into view.
  const panel = useRef<HTMLElement>(null);
  const part = useFocusKept<HTMLDivElement>(false);
  const [error, setError] = useState('');

  // Asks for confirmation, sends the disconnect and announces the change. A cancelled dialog ends
  // it before an earlier error is cleared, so that message stays. The request names the account by
  // platform and `account`, while the selection is compared by `key`.
  async function remove({ key, platform, account, name, authorization }: ChannelAccount) {
    const isSure = await showConfirmDialog({
      title: '移除账号连接',
      message: `从 Orvane 移除「${name}」的连接？`,
      confirmLabel: '移除连接',
      tone: 'danger',
    });
    if (!isSure) return;
    setError('');
    try {
      // Accounts that were authorised by scanning and those authorised on this computer are
      // disconnected by different operations.
      const operation = authorization === 'scan' ? 'scanDisconnect' : 'wecomDisconnect';
      await request(operation, { platform, account });
      // Gives up the explicit choice when it was the removed account. If the key stayed, the page
      // would look for an account that no longer exists and keep the workspace empty, as it does
      // not fall back to another one. This runs only after the request succeeded.
      if (key === accountKey) onSelect(undefined);
    } catch (failure) {
      // The failure ends here, so the announcement below is reached in this case as well. The
      // fixed text stands in when the error yields no message.
      setError(getErrorMessage(failure) || '移除连接失败。');
    }
    // Everything that shows the connection reads it again, also the forms below. After a refusal
    // too: another window may have changed it.
    notifyChannelAccountsChanged();
  }

  // Selects the account in either case. A connected one leads on to the workspace; any other stays
  // on this tab, where the connection panel is scrolled into view, because that is where the
  // authorisation is renewed.
  function open({ key, state }: ChannelAccount): void {
    onSelect(key);
    if (state === 'connected') onPage('workspace');
    else panel.current?.scrollIntoView({ block: 'nearest' });
  }

  return (
    <div ref={part} tabIndex={-1} className="grid gap-4 outline-none focus-visible:shadow-none">
      <ChannelAccountList
        accounts={accounts}
        loading={directory.loading}
        onOpen={open}
        onRemove={(account) => void remove(account)}
      />
      <ErrorLine text={error} />
      {directory.incomplete && (
        <Button
          variant="outline"
          size="sm"
          className="justify-self-start"
          disabled={directory.loading}
          onClick={directory.reload}
        >
          刷新授权状态
        </Button>
      )}
      <WeComConnectionPanel ref={panel} request={request} />
      {id === 'wecom-documents' && <ChannelToolsSwitch />}
    </div>
  );
}

/** Whether new chats get the tools with which the agent reads these documents. */
function ChannelToolsSwitch() {
  // The switch holds no copy of the setting: `enabled` comes from the configuration, so the texts
  // and the button change when the list there does.
  const { extensionsList, setExtensionEnabled } = useConfig();
  // The initialiser runs once per mount, so busy state and notice belong to one runner that lasts
  // across renders. Created anew in each render, it would lose track of an action under way.
  const [actions] = useState(() =>
    createActionRunner((error) => getErrorMessage(error) || '无法更新渠道工具设置。'),
  );
  const isBusy = useStore(actions.isBusy);
  const notice = useStore(actions.notice);
  // The name alone is not enough: an extension that is not marked as bundled may be called the
  // same and must not be switched from here.
  const extension = extensionsList.find(
    (entry) => entry.name === 'orvane-channels' && entry.bundled === true,
  );
  // Without the bundled extension there is nothing to switch, so the whole section is left out.
  if (!extension) return null;
  const { enabled } = extension;
  return (
    <section aria-label="渠道应用 MCP" className="grid gap-2 border-t pt-4">
      <div className="flex flex-wrap items-center gap-3">
        <div className="min-w-48 flex-1">
          <h3 className="text-md font-semibold">渠道应用 MCP</h3>
          <p className="text-pretty text-text-secondary">
            {enabled
              ? '已启用。可在员工对话的工具菜单中选择渠道应用。'
              : '启用后，可在员工对话中读取已授权的企业微信文档。'}
          </p>
        </div>
        <Button
          variant="outline"
          size="sm"
          disabled={isBusy}
          onClick={() =>
            void actions.perform(() => setExtensionEnabled(configKeyOf(extension), !enabled))
          }
        >
          {enabled ? '停用 MCP' : '启用 MCP'}
        </Button>
      </div>
      <ErrorLine text={notice?.text ?? ''} />
    </section>
  );
}
