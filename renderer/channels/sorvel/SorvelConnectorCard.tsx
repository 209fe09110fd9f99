/*
 * Shows whether the account is connected to the service, and lets the user connect, bind again or
 * disconnect. `useConnection` asks for the state once at the start and reads the site's details
 * whenever a connection is found or made. `connect` and `disconnect` run in one action runner,
 * whose busy flag disables the controls and whose notice is the card's error line, and they report
 * the new state through `change`. Answers that arrive after a newer question or change are
 * dropped, so a slow first reading cannot undo what the user has done since.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { serviceUnreachableMessage, type SorvelInfo } from '../../../shared/account.ts';
import { SORVEL_SITE } from '../../../shared/sorvel.ts';
import { useProfileOwner } from '../../account/profileOwner.ts';
import { coreErrorText, desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { useStore } from '../../lib/store.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { Radio } from '../../shell/ui/Checkbox.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { createActionRunner } from '../actionRunner.ts';
import { ConnectorLogo } from '../connectors/ConnectorLogo.tsx';
import { sorvelProxyOrigin } from './proxySite.ts';
import {
  connectSorvelAccount,
  disconnectSorvelAccount,
  findSorvelExtension,
  HalfConnectedError,
} from './sorvelAccount.ts';
import { SorvelProjectList } from './SorvelProjectList.tsx';

/**
 * Nothing while there is no connection or the reading is under way, `failed` when the call failed
 * or its answer had the wrong form.
 */
type SiteInfo = SorvelInfo | 'failed' | undefined;

/**
 * The declared type is no proof of what arrives at run time, so the fields that the card prints
 * are checked. A count of 0 passes, -1 and 2.5 do not. An empty brand passes too, and the heading
 * then falls back to `Sorvel`.
 */
function isSiteInfo({ site, brand, toolCount }: SorvelInfo): boolean {
  const isNamed = typeof site === 'string' && typeof brand === 'string';
  return isNamed && Number.isSafeInteger(toolCount) && toolCount >= 0;
}

/** Whether the account has a connection, and what is known of its site. */
function useConnection(showError: (text: string) => void) {
  const [isConnected, setConnected] = useState(false);
  const [info, setInfo] = useState<SiteInfo>();
  // React calls `latestOnly` once and keeps the function it returns. Status, site details and
  // changes share it, so each new call outdates the answers still awaited from the earlier ones.
  const [ask] = useState(latestOnly);

  const readInfo = useCallback(async () => {
    const isLatest = ask();
    setInfo(undefined);
    // A rejected call becomes undefined here, and so ends in `failed` just like a malformed
    // answer.
    const read = await desktopBridge.sorvelInfo().catch(() => undefined);
    if (isLatest()) setInfo(read && isSiteInfo(read) ? read : 'failed');
  }, [ask]);

  /** Late answers about the former state are dropped. */
  const change = useCallback(
    (connected: boolean) => {
      // The result is not needed: the call itself outdates readings on their way. After a
      // disconnection `readInfo` does not run, so this alone keeps the old site's details from
      // coming back.
      ask();
      setConnected(connected);
      setInfo(undefined);
      if (connected) void readInfo();
    },
    [ask, readInfo],
  );

  useEffect(() => {
    // If the user connects or disconnects before the status arrives, `change` has made this
    // question old, and neither its answer nor its error is used.
    const isLatest = ask();
    desktopBridge.sorvelStatus().then(
      (connected) => isLatest() && change(connected),
      (failure) => {
        if (!isLatest()) return;
        // Only the text tells a service out of reach from a problem with the stored credentials,
        // and the advice to bind again would not help with the first.
        const isUnreachable = coreErrorText(failure) === serviceUnreachableMessage;
        const advice = '本机凭据暂不可用，请尝试断开或重新绑定。';
        showError(isUnreachable ? serviceUnreachableMessage : advice);
      },
    );
    // When the card goes away, the pending answer becomes old and sets no state.
    return () => void ask();
  }, [ask, change, showError]);

  return { isConnected, info, readInfo, change };
}

/** Connects the account to the image and video service, and shows what it reaches there. */
export function SorvelConnectorCard() {
  // Another profile owner means another key, so React builds the card anew and nothing of the
  // former account's state, notice or form remains.
  return <AccountCard key={useProfileOwner()} />;
}

function AccountCard() {
  const config = useConfig();
  const [runner] = useState(() => createActionRunner(getErrorMessage));
  const isBusy = useStore(runner.isBusy);
  const error = useStore(runner.notice)?.text ?? '';
  // An empty text removes the notice. The function has to stay the same between drawings, because
  // the effect in `useConnection` depends on it: a new one each time would ask for the status
  // again after every drawing.
  const showError = useCallback(
    (text: string) => runner.notice.set(text ? { text, isError: true } : undefined),
    [runner],
  );
  const { isConnected, info, readInfo, change } = useConnection(showError);
  const [isFormOpen, setFormOpen] = useState(false);
  const mainButton = useRef<HTMLButtonElement>(null);

  const extension = findSorvelExtension(config.extensionsList);
  // The connection and the extension are separate: an account can be connected while its extension
  // is missing or switched off. The card then says `连接器已停用` and shows no projects.
  const isActive = isConnected && extension?.enabled === true;
  const site = typeof info === 'object' ? info : undefined;
  const state = isConnected ? (isActive ? '已连接' : '连接器已停用') : '文字策划模式';

  async function connect(apiKey: string, proxy: string | undefined): Promise<boolean> {
    const isDone = await runner.perform(async () => {
      try {
        await connectSorvelAccount(config, extension, apiKey, proxy);
      } catch (failure) {
        // After this error the card falls back to the unconnected state. Throwing it again lets
        // the runner treat it as a failure and show its text.
        if (failure instanceof HalfConnectedError) change(false);
        throw failure;
      }
    });
    // The form stays open with the error beneath the header, and the false answer tells it to take
    // the focus back.
    if (!isDone) return false;
    // This also clears what the first reading of the former state has said meanwhile.
    showError('');
    // This also runs when a connected account is bound again: the details of the former site are
    // cleared and those of the new one read.
    change(true);
    setFormOpen(false);
    // The form that held the focus is closing, so the keyboard goes to the button that opened it.
    mainButton.current?.focus();
    return true;
  }

  async function disconnect(): Promise<void> {
    await runner.perform(async () => {
      // The card changes when `disconnectSorvelAccount` calls back, not when the whole action
      // ends, so a later failure in it can still be shown on a card that is already disconnected.
      await disconnectSorvelAccount(config, extension, () => change(false));
    });
    // Runs after a failure too. After a success the button that was pressed may have vanished, as
    // it is shown only with a connection or an error.
    mainButton.current?.focus();
  }

  return (
    <section
      aria-label="Sorvel连接"
      className="grid gap-3 rounded-lg border px-4 py-3 text-sm in-data-[slot=dialog-content]:border-0 in-data-[slot=dialog-content]:p-0"
    >
      <header className="flex flex-wrap items-start gap-3">
        <ConnectorLogo name="sorvel" className="mt-0.5 size-5" />
        <div className="min-w-72 flex-1">
          <h3 className="text-md font-semibold wrap-anywhere">
            {site?.brand || 'Sorvel'} · {state}
          </h3>
          <p className="text-pretty text-text-secondary">
            {isActive
              ? '新会话可查询项目、模型与任务。生成前单独确认，按Sorvel账号扣除Sorvel点。'
              : '连接后可在新会话中查询项目、文生图和文生视频。'}
          </p>
          {isConnected && site && (
            <p className="wrap-anywhere text-text-secondary">
              {site.site} · {site.toolCount} 个可用工具
            </p>
          )}
        </div>
        <div className="ml-auto flex gap-2">
          {(isConnected || error) && (
            <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => void disconnect()}>
              断开连接
            </Button>
          )}
          <Button
            ref={mainButton}
            variant="outline"
            size="sm"
            disabled={isBusy}
            onClick={() => {
              showError('');
              setFormOpen(!isFormOpen);
            }}
          >
            {isFormOpen ? '取消' : isConnected ? '重新绑定' : '连接Sorvel'}
          </Button>
        </div>
      </header>
      {isConnected && info === 'failed' && (
        <p className="flex flex-wrap items-center gap-2 text-text-secondary">
          暂时无法读取已连接站点的品牌和工具信息。
          <Button variant="link" size="xs" onClick={() => void readInfo()}>
            重试站点信息
          </Button>
        </p>
      )}
      <ErrorLine text={error} />
      {isFormOpen && <ConnectForm isBusy={isBusy} showError={showError} connect={connect} />}
      {isActive && !isFormOpen && !isBusy && <SorvelProjectList />}
    </section>
  );
}

interface ConnectFormProps {
  isBusy: boolean;
  showError: (text: string) => void;
  /** Connects to the main site when there is no `proxy`. Answers whether it has worked. */
  connect: (apiKey: string, proxy: string | undefined) => Promise<boolean>;
}

function ConnectForm({ isBusy, showError, connect }: ConnectFormProps) {
  const [isProxy, setProxy] = useState(false);
  const [address, setAddress] = useState('');
  // The key is never held in the state of a view.
  const keyInput = useRef<HTMLInputElement>(null);
  const clearKey = () => {
    if (keyInput.current) keyInput.current.value = '';
  };

  async function submit(): Promise<void> {
    // Read from the field at this moment and held only in this call. Spaces around a pasted key
    // are cut off.
    const key = keyInput.current?.value.trim() ?? '';
    if (!key || isBusy) return;
    const proxy = isProxy ? sorvelProxyOrigin(address) : undefined;
    // An undefined `proxy` means the main site to `connect`. Without this stop, a mistyped proxy
    // address would send the proxy's key to the main site.
    if (isProxy && !proxy) {
      showError('请输入独立代理站的 HTTPS 域名，例如 https://代理站域名。');
      return;
    }
    // The field is emptied before the wait, whatever the outcome, so after a failure the key has
    // to be entered again.
    clearKey();
    // The field was disabled meanwhile, which has taken the focus away.
    if (!(await connect(key, proxy))) keyInput.current?.focus();
  }

  // Answers the handler for one of the two choices. A key belongs to the site that issued it, so
  // switching empties the field and the key cannot go to the other site.
  const choose = (proxy: boolean) => () => {
    showError('');
    clearKey();
    setProxy(proxy);
  };
  const label = isProxy ? '代理站 API Key' : 'Sorvel API Key';

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- what is typed here is no shortcut of the screen around it
    <div onKeyDown={(event) => event.key !== 'Escape' && event.stopPropagation()}>
      <Form className="grid gap-3 border-t pt-3" onSubmit={() => void submit()}>
        <p className="text-pretty text-text-secondary">
          请使用所选站点签发的 API Key。密钥仅发送给所选站点，由 Windows
          加密保存在本机。写入操作需要单独确认。
        </p>
        <fieldset className="flex flex-wrap gap-x-5 gap-y-1" disabled={isBusy}>
          <legend className="mb-1">授权站点</legend>
          <Radio name="sorvel-site" checked={!isProxy} onChange={choose(false)}>
            Sorvel主站
          </Radio>
          <Radio name="sorvel-site" checked={isProxy} onChange={choose(true)}>
            授权代理站
          </Radio>
        </fieldset>
        {isProxy ? (
          <Field label="代理站 HTTPS 域名" hint="代理站须使用该站点独立签发的密钥。">
            <Input
              required
              maxLength={300}
              placeholder="https://代理站域名"
              disabled={isBusy}
              value={address}
              onChange={({ target }) => {
                // A different address may be a different site, so a key typed for the former one
                // is dropped here as well.
                clearKey();
                setAddress(target.value);
              }}
            />
          </Field>
        ) : (
          <p className="text-text-secondary">{SORVEL_SITE}</p>
        )}
        <Field label={label}>
          <Input
            ref={keyInput}
            type="password"
            autoComplete="off"
            required
            maxLength={500}
            disabled={isBusy}
            placeholder={isProxy ? '粘贴代理站专用 API Key' : '粘贴Sorvel API Key'}
          />
        </Field>
        <Button type="submit" size="sm" className="justify-self-start" disabled={isBusy}>
          {isBusy ? '验证中…' : '验证并启用'}
        </Button>
      </Form>
    </div>
  );
}
