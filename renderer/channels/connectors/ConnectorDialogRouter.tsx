/*
 * Finds out who is signed in, then opens the dialog that belongs to the connector. The username
 * comes from the account store or, failing that, from a read over the desktop bridge; until it is
 * known, a frame shows progress or an error with a retry. With a username, control passes to
 * `ConnectorDialog`, which picks the document or the channel branch, and each of these creates
 * requesters bound to that user. The dialog belongs to the user it was opened for and closes
 * itself when another one takes over.
 */
import { useEffect, useMemo, useState } from 'react';
import { accountState } from '../../account/panel/accountState.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { useStore } from '../../lib/store.ts';
import { closeForm, closeLibraryForm, CREDENTIALS } from '../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Dialog, DialogContent } from '../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { isComposing } from '../../shell/ui/keys.ts';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { useChannelAccounts } from './channelDirectory.ts';
import { ConnectorHeading } from './ConnectorHeading.tsx';
import {
  type DocumentConnectorId,
  isDocumentConnector,
  type LocalConnectorId,
} from './connectors.ts';
import { ConnectorWorkspacePage, type WorkspaceTab } from './ConnectorWorkspacePage.tsx';
import { useOfficeConnections } from './office/officeConnections.ts';
import { OfficeConnectorDialog } from './office/OfficeConnectorDialog.tsx';
import { WeChatConnectDialog } from './scan/WeChatConnectDialog.tsx';

const EnterpriseKnowledge = atFirstUse(
  async () => (await import('../../team/enterprise/EnterpriseKnowledge.tsx')).EnterpriseKnowledge,
  <output className="flex items-center gap-2 text-text-secondary">
    <Spinner className="size-3.5" />
    正在打开企业微信文档…
  </output>,
);

interface ConnectorDialogRouterProps {
  id: LocalConnectorId;
  close: () => void;
}

/** The dialog in which the signed-in user sets up a connector of this computer. */
export function ConnectorDialogRouter({ id, close }: ConnectorDialogRouterProps) {
  // Mostly it is known already.
  const known = useStore(accountState, ({ profile }) => profile?.username);
  // Holds the outcome of the bridge read: a username, an error, or neither while no answer has
  // come. Setting it back to an empty object is how the retry button works, since `isReading`
  // turns true again and the effect runs once more.
  const [read, setRead] = useState<{ username?: string; error?: string }>({});
  const username = known || read.username;
  const isReading = !username && !read.error;

  // Reads the profile only while neither source has given a username. An answer without a profile
  // means that nobody is signed in and gets a different message from a failed call.
  useEffect(() => {
    if (!isReading) return;
    // Guards against late answers: after the cleanup, `finish` drops the result, so a read that is
    // no longer needed cannot overwrite newer state.
    let isWanted = true;
    const finish = (result: typeof read) => isWanted && setRead(result);
    desktopBridge.orvaneGetProfile().then(
      (profile) =>
        finish(profile ? { username: profile.username } : { error: '请先登录 Orvane。' }),
      () => finish({ error: '暂时无法读取账号，请重试。' }),
    );
    return () => {
      isWanted = false;
    };
  }, [isReading]);

  // Remembers the first username that becomes known, which may be later than the first render. It
  // is not changed afterwards: opened by `lin`, the dialog is over as soon as the username is
  // `mei`, while a username that is unknown for a moment does not end it.
  const [openedBy, setOpenedBy] = useState(username);
  // Set during rendering, so React renders again before the children see a stale value. Without
  // it, the first username to arrive from the bridge would differ from `undefined` and close the
  // dialog at once.
  if (!openedBy && username) setOpenedBy(username);
  // Opened for the next account, it would begin to connect something that nobody has asked for.
  const isOver = username !== undefined && username !== openedBy;
  // The parent's state may not change while this component renders, so closing waits for the
  // effect; the `null` below hides the dialog until then. This calls `close` directly and not
  // `leave`, so no form is asked about first.
  useEffect(() => {
    if (isOver) close();
  }, [isOver, close]);

  if (isOver) return null;
  if (username) {
    // Credentials may have been typed, and a document that was read may have been corrected.
    const leave = () => void closeForm(CREDENTIALS, () => void closeLibraryForm(close));
    return <ConnectorDialog id={id} username={username} close={leave} />;
  }
  return (
    <DialogFrame title={<ConnectorHeading id={id} />} onClose={close}>
      {read.error ? (
        <>
          <ErrorLine text={read.error} />
          <Button size="sm" className="justify-self-start" onClick={() => setRead({})}>
            重试
          </Button>
        </>
      ) : (
        <output className="flex items-center gap-2 text-text-secondary">
          <Spinner className="size-3.5" />
          正在读取连接状态…
        </output>
      )}
    </DialogFrame>
  );
}

interface DialogProps<Id extends LocalConnectorId> {
  id: Id;
  username: string;
  close: () => void;
}

/**
 * Splits by kind of connector into two components, because each uses hooks that the other does not
 * need. The check also narrows the id to the type that each branch accepts.
 */
function ConnectorDialog({ id, ...rest }: DialogProps<LocalConnectorId>) {
  if (isDocumentConnector(id)) return <DocumentConnector id={id} {...rest} />;
  return <ChannelConnector id={id} {...rest} />;
}

function DocumentConnector({ id, username, close }: DialogProps<DocumentConnectorId>) {
  // Kept for as long as the username is the same, so the hook and the dialog below get the same
  // requester in every render.
  const request = useMemo(() => createWorkbenchRequester(username), [username]);
  const connections = useOfficeConnections(request);
  return (
    <OfficeConnectorDialog appId={id} request={request} connections={connections} onClose={close} />
  );
}

/**
 * Serves the connectors that are not document connectors. The publisher gets the scan dialog; the
 * others get the workspace page with its two tabs, whose selected tab and account are held here.
 */
function ChannelConnector({
  id,
  username,
  close,
}: DialogProps<Exclude<LocalConnectorId, DocumentConnectorId>>) {
  const request = useMemo(() => createWorkbenchRequester(username), [username]);
  // The enterprise documents are asked for in their own workbench area, while accounts and
  // channels go through `request`. `EnterpriseKnowledge` needs both.
  const enterpriseRequest = useMemo(
    () => createWorkbenchRequester(username, 'enterprise'),
    [username],
  );
  const directory = useChannelAccounts(request);
  const [page, setPage] = useState<WorkspaceTab>('workspace');
  // Undefined means that nobody has chosen an account, and the page then picks one itself. A
  // choice made by the user passes through `closeLibraryForm` before it is stored here.
  const [accountKey, selectAccount] = useState<string>();
  // Stands after all the hooks, since React needs them to run in the same order whatever the id
  // is.
  if (id === 'wechat-publisher') {
    return <WeChatConnectDialog request={request} directory={directory} onClose={close} />;
  }
  return (
    <Dialog
      open
      disablePointerDismissal
      onOpenChange={(_, { event }) => {
        // Escape also cancels a word that is being composed with an input method, and that key
        // press must not close the dialog. As `open` is constant, the dialog goes away only when
        // the parent stops rendering it.
        if (!(event instanceof KeyboardEvent && isComposing(event))) close();
      }}
    >
      <DialogContent
        showCloseButton={false}
        className="flex h-[min(760px,calc(100vh-2rem))] flex-col text-sm sm:max-w-4xl"
      >
        <ConnectorWorkspacePage
          id={id}
          page={page}
          accountKey={accountKey}
          request={request}
          directory={directory}
          onPage={setPage}
          onSelect={(key) => void closeLibraryForm(() => selectAccount(key))}
          onBack={close}
          backLabel="关闭连接器"
          render={(account) => (
            <EnterpriseKnowledge
              documentsOnly
              accountId={username}
              request={enterpriseRequest}
              channelRequest={request}
              channelAccount={account}
            />
          )}
        />
      </DialogContent>
    </Dialog>
  );
}
