/*
 * Shows one document connector in a dialog and lets the user authorise, confirm, pause or remove
 * it. The provider is worked out from the connector and, for `wps`, the account type; its entry in
 * the shared states then decides which part of the dialog appears. Buttons go through `run`, which
 * sends an operation, stores the states from the reply and tells other screens to read again.
 * Pausing takes another path: it changes a preference of the account and comes back through
 * `usePausedConnectors`. One action runner holds the busy flag and the error text for both paths.
 */
import { useEffect, useState } from 'react';
import { connectorCatalog } from '../../../../shared/connectorCatalog.ts';
import { getErrorMessage } from '../../../agent/connection/agentErrors.ts';
import { useStore } from '../../../lib/store.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { DialogFrame } from '../../../shell/ui/DialogFrame.tsx';
import { ErrorLine } from '../../../shell/ui/ErrorLine.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import { Spinner } from '../../../shell/ui/Spinner.tsx';
import { useFocusKept } from '../../../shell/ui/useFocusKept.ts';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { createActionRunner } from '../../actionRunner.ts';
import { ConnectorHeading } from '../ConnectorHeading.tsx';
import {
  type DocumentConnectorId,
  notifyChannelAccountsChanged,
  toggleConnector,
} from '../connectors.ts';
import { usePausedConnectors } from '../connectorStatus.ts';
import {
  type OfficeConnections,
  type OfficeConnectionStates,
  parseOfficeStates,
} from './officeConnections.ts';
import { TencentDocsConnect } from './TencentDocsConnect.tsx';

type WpsProvider = 'kdocs' | 'wps365';
/**
 * What the requests name as provider. `wps` is not among them, as it stands for two kinds of
 * account that connect separately.
 */
type OfficeProvider = Exclude<DocumentConnectorId, 'wps'> | WpsProvider;

const accountTypes: readonly { value: WpsProvider; label: string }[] = [
  { value: 'kdocs', label: '金山文档个人账号' },
  { value: 'wps365', label: 'WPS 365 企业账号' },
];

interface OfficeConnectorDialogProps {
  appId: DocumentConnectorId;
  /** Asks the workbench area `publishing`. It must keep its identity. */
  request: WorkbenchRequester;
  connections: OfficeConnections;
  onClose: () => void;
}

/** The kind of account that is in use, until the user chooses one. */
function wpsProviderIn(states: OfficeConnectionStates): WpsProvider {
  // `wps365` is preselected only while it is connected or connecting, and then even if `kdocs` is
  // connected as well. An expired `wps365` falls back to `kdocs`.
  const state = states['wps365']?.state;
  return state === 'connected' || state === 'connecting' ? 'wps365' : 'kdocs';
}

function labelOf(state: string | undefined, isPaused: boolean, loading: boolean) {
  // No label while loading, as a missing state would otherwise read as not connected.
  if (loading) return {};
  if (state === 'connecting') return { state: '连接中' };
  if (state === 'connected' && isPaused) return { state: '已暂停' };
  if (state === 'connected') return { state: '已连接', tone: 'success' } as const;
  if (state === 'expired') return { state: '授权失效', tone: 'danger' } as const;
  return { state: '未连接' };
}

/** Connects a service for online documents on this computer. */
export function OfficeConnectorDialog({
  appId,
  request,
  connections: { loading, states, setStates },
  onClose,
}: OfficeConnectorDialogProps) {
  const [chosenType, chooseType] = useState<WpsProvider>();
  // Until the user picks a type, the provider follows the states as they load or change. A choice
  // then holds for as long as the dialog is mounted.
  const provider: OfficeProvider = appId === 'wps' ? (chosenType ?? wpsProviderIn(states)) : appId;
  const connection = states[provider];
  const state = connection?.state;
  // Expired, failed and unknown connections all count as idle, so each of them offers the way to
  // connect again.
  const isIdle = !loading && state !== 'connected' && state !== 'connecting';
  const isPaused = usePausedConnectors(request).includes(appId);
  const [isRemoving, setRemoving] = useState(false);

  // Made once in the state initialiser, so that the busy flag and the notice survive renders.
  const [actions] = useState(() =>
    createActionRunner((error) => getErrorMessage(error) || '连接未完成，请重试。'),
  );
  const isBusy = useStore(actions.isBusy);
  const part = useFocusKept<HTMLDivElement>(isBusy);
  // Each step of a maker's login has a page of its own.
  const step = provider === 'tencent-docs' ? undefined : connection?.message;
  // What failed before the connection changed is no longer true of it.
  useEffect(() => actions.notice.set(undefined), [actions, provider, state, step]);
  // While connecting, the message is an instruction and `ConnectingPart` shows it. Only in these
  // two states does it describe an error, and the notice of a failed action goes before it.
  const stateError = state === 'error' || state === 'expired' ? connection?.message : undefined;
  const error = useStore(actions.notice)?.text ?? stateError ?? '';

  const run = (operation: string, data: object = {}) =>
    void actions.perform(async () => {
      // If the request or the parsing throws, the lines below are skipped: other screens are not
      // told to reload, and the question about removal stays open for another try.
      setStates(parseOfficeStates(await request(operation, { provider, ...data })));
      notifyChannelAccountsChanged();
      setRemoving(false);
    });
  const togglePause = () =>
    void actions.perform(() =>
      toggleConnector(request, appId, isPaused).catch((cause: unknown) => {
        throw new Error(getErrorMessage(cause) || '切换连接器失败，请重试。', { cause });
      }),
    );

  // The field being present marks this flow, whatever its value: false means that the user cannot
  // confirm yet, not that there is nothing to confirm.
  const isBrowserFlow =
    provider === 'tencent-docs' && connection?.canConfirmAuthorization !== undefined;
  const close = () => {
    // Closing gives up a pending browser authorisation, but does not wait for the reply, and a
    // failure has no dialog left to appear in. Connections of the other providers are not
    // cancelled by closing.
    if (isBrowserFlow) request('officeCancel', { provider }).catch(() => undefined);
    onClose();
  };

  return (
    <DialogFrame
      title={<ConnectorHeading id={appId} {...labelOf(state, isPaused, loading)} />}
      holdsInput
      // What can be done here is known only after a moment.
      initialFocus={part}
      onClose={close}
    >
      <div ref={part} tabIndex={-1} className="grid gap-4 outline-none focus-visible:shadow-none">
        {loading && (
          <output className="flex items-center gap-2 text-text-secondary">
            <Spinner className="size-3.5" />
            正在读取连接状态…
          </output>
        )}
        {appId === 'wps' && !loading && (
          <div className="grid gap-1">
            账号类型
            <Select
              aria-label="账号类型"
              options={accountTypes}
              value={provider as WpsProvider}
              disabled={isBusy}
              onValueChange={(type) => {
                chooseType(type);
                // The question was about the account type shown before, and confirming it now
                // would remove the other one.
                setRemoving(false);
              }}
            />
          </div>
        )}
        {state === 'connected' && (
          <ConnectedPart
            busy={isBusy}
            isPaused={isPaused}
            togglePause={togglePause}
            isRemoving={isRemoving}
            setRemoving={setRemoving}
            run={run}
          />
        )}
        {state === 'connecting' && (
          <ConnectingPart
            busy={isBusy}
            message={connection?.message}
            canReopen={provider !== 'tencent-docs' || isBrowserFlow}
            canConfirm={connection?.canConfirmAuthorization}
            run={run}
          />
        )}
        {provider === 'tencent-docs' ? (
          // This is only hidden meanwhile: after a refused token its field is where it was.
          <div hidden={!isIdle} className="grid gap-4">
            <TencentDocsConnect busy={isBusy} run={run} />
          </div>
        ) : (
          isIdle && (
            <>
              <p className="text-pretty text-text-secondary">
                {connectorCatalog[appId].description}
              </p>
              <Button
                size="sm"
                className="justify-self-start"
                disabled={isBusy}
                onClick={() => run('officeConnect')}
              >
                打开官方授权
              </Button>
            </>
          )
        )}
        <ErrorLine text={error} />
      </div>
    </DialogFrame>
  );
}

interface PartProps {
  busy: boolean;
  /**
   * Takes the operation alone, as the dialog adds the provider itself. The parts need not know
   * which one is shown.
   */
  run: (operation: string) => void;
}

interface ConnectedPartProps extends PartProps {
  isPaused: boolean;
  togglePause: () => void;
  /** The user has still to confirm it. */
  isRemoving: boolean;
  /**
   * The flag lives in the dialog, because a successful operation and a change of account type must
   * also reset it.
   */
  setRemoving: (isRemoving: boolean) => void;
}

/**
 * Removal takes two steps: the first button only swaps the row for a question, and
 * `officeDisconnect` is sent from there. Pausing needs no question, as it keeps the authorisation
 * and can be undone with the same button.
 */
function ConnectedPart({
  busy,
  run,
  isPaused,
  togglePause,
  isRemoving,
  setRemoving,
}: ConnectedPartProps) {
  return (
    <>
      <p className="text-pretty text-text-secondary">
        {isPaused ? '恢复后，Agent 可以继续使用。' : 'Agent 可在对话中使用此连接。'}
        授权保存在本机。
      </p>
      {isRemoving ? (
        <div className="flex flex-wrap items-center gap-2 rounded-lg border border-border-warning px-3 py-2">
          <p className="min-w-48 flex-1">移除后，需要重新授权才能连接。</p>
          <Button
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user has just asked for this question
            autoFocus
            variant="outline"
            size="sm"
            disabled={busy}
            onClick={() => setRemoving(false)}
          >
            取消
          </Button>
          <Button
            variant="destructive"
            size="sm"
            disabled={busy}
            onClick={() => run('officeDisconnect')}
          >
            确认移除
          </Button>
        </div>
      ) : (
        <div className="flex flex-wrap gap-2">
          <Button variant="outline" size="sm" disabled={busy} onClick={togglePause}>
            {isPaused ? '恢复连接' : '暂停连接'}
          </Button>
          <Button variant="ghost" size="sm" disabled={busy} onClick={() => setRemoving(true)}>
            移除授权
          </Button>
        </div>
      )}
    </>
  );
}

interface ConnectingPartProps extends PartProps {
  message: string | undefined;
  /**
   * False for `tencent-docs` outside its browser flow, which leaves cancelling as the only button.
   */
  canReopen: boolean;
  /** Set where the user has to tell that they have agreed. */
  canConfirm: boolean | undefined;
}

/**
 * `canConfirm` has three cases: undefined shows no confirm button, false shows it disabled, and
 * true lets the user press it once no action is running. Cancelling is offered in each case, so
 * the user is never left with only a spinner.
 */
function ConnectingPart({ busy, run, message, canReopen, canConfirm }: ConnectingPartProps) {
  return (
    <>
      <output className="flex items-start gap-2 text-text-secondary">
        <Spinner className="mt-[3px] size-3.5" />
        <span className="min-w-0 text-pretty wrap-anywhere">{message}</span>
      </output>
      <div className="flex flex-wrap gap-2">
        {canConfirm !== undefined && (
          <Button
            size="sm"
            disabled={busy || !canConfirm}
            onClick={() => run('officeConfirmAuthorization')}
          >
            已完成授权
          </Button>
        )}
        {canReopen && (
          <Button
            variant="outline"
            size="sm"
            disabled={busy}
            onClick={() => run('officeOpenAuthorization')}
          >
            重新打开授权页
          </Button>
        )}
        <Button variant="ghost" size="sm" disabled={busy} onClick={() => run('officeCancel')}>
          取消连接
        </Button>
      </div>
    </>
  );
}
