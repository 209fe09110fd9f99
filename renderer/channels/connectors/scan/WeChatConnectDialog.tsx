/*
 * Combines two ways to connect official accounts in one dialog: the scan on top and a guide with a
 * credentials form below. Both send their operations through the same `request`, while the list of
 * accounts comes from `directory`. Changes made in the guide are announced with
 * `notifyChannelAccountsChanged`, and the dialog follows whatever `directory` then holds. The scan
 * may begin by itself, but only after the accounts have loaded.
 */
import { useRef, useState } from 'react';
import type { ChannelAccount } from '../../../../shared/channelAccounts.ts';
import { desktopBridge } from '../../../agent/bridge.ts';
import { getErrorMessage } from '../../../agent/connection/agentErrors.ts';
import { useStore } from '../../../lib/store.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { DialogFrame } from '../../../shell/ui/DialogFrame.tsx';
import { useFocusKept } from '../../../shell/ui/useFocusKept.ts';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { createActionRunner } from '../../actionRunner.ts';
import { channelPages } from '../../channelPages.ts';
import { NoticeText } from '../../NoticeText.tsx';
import type { ChannelDirectory } from '../channelDirectory.ts';
import { ConnectorHeading } from '../ConnectorHeading.tsx';
import { notifyChannelAccountsChanged } from '../connectors.ts';
import { DisclosureSection } from '../../../shell/ui/Disclosure.tsx';
import { ScanAuthorization } from './ScanAuthorization.tsx';
import { WeChatCredentialsForm } from './WeChatCredentialsForm.tsx';

interface WeChatConnectDialogProps {
  /** Asks the workbench area `publishing`. */
  request: WorkbenchRequester;
  directory: ChannelDirectory;
  onClose: () => void;
}

/**
 * The order of the checks matters. One connected account is enough for success, even while loading
 * or beside accounts that need attention. Loading comes before the two remaining results, so an
 * unfinished list is not reported as missing or in need of authorisation. For example, two
 * accounts of which neither is connected give the danger tone once loading is over.
 */
function stateOf(accounts: readonly ChannelAccount[], loading: boolean) {
  if (accounts.some(({ state }) => state === 'connected')) {
    return { state: '已连接', tone: 'success' } as const;
  }
  if (loading) return { state: '正在检查连接' };
  if (accounts.length > 0) return { state: '需要重新授权', tone: 'danger' } as const;
  return { state: '未连接' };
}

/** Connects official accounts: by scan, or by the credentials of one. */
export function WeChatConnectDialog({ request, directory, onClose }: WeChatConnectDialogProps) {
  const content = useRef<HTMLDivElement>(null);
  const accounts = directory.accounts.filter(({ platform }) => platform === 'wechat');
  // Only the first manual account is considered; the guide below can remove that one.
  const manual = accounts.find(({ authorization }) => authorization === 'manual');
  // An account connected by scan does not count here. `ScanAuthorization` checks its own status
  // for that before it begins.
  const isConnected = manual?.state === 'connected';

  // Decided once, as soon as the accounts are known: removing one later must open no window.
  const [startsScan, setStartsScan] = useState<boolean>();
  // Setting state during render is allowed here because the `undefined` guard lets it happen once.
  // If a manual account was connected at that time, the value stays false after its removal,
  // although `isConnected` has changed.
  if (startsScan === undefined && !directory.loading) setStartsScan(!isConnected);

  return (
    <DialogFrame
      title={<ConnectorHeading id="wechat-publisher" {...stateOf(accounts, directory.loading)} />}
      holdsInput
      // What can be done here is known only after a moment.
      initialFocus={content}
      onClose={onClose}
    >
      <div
        ref={content}
        tabIndex={-1}
        className="grid gap-4 outline-none focus-visible:shadow-none"
      >
        <ScanAuthorization
          request={request}
          platform="wechat"
          qrOnly
          autoStart={startsScan === true}
        />
        <LocalGuide request={request} connected={isConnected ? manual.account : undefined} />
      </div>
    </DialogFrame>
  );
}

/**
 * `connected` decides what the guide ends with: a removal button for that account, or the
 * credentials form when it is undefined.
 */
interface LocalGuideProps {
  request: WorkbenchRequester;
  /** The AppID of the account whose credentials work. */
  connected: string | undefined;
}

const steps = [
  '用管理员微信扫码登录微信开发者平台，在「我的业务 → 公众号/服务号 → 基础信息」选择要接入的账号。',
  '选择要接入的公众号，查看 AppID 和 AppSecret，将本机出口公网 IP 加入 API 调用白名单。',
  '回到 Orvane 粘贴并验证。连接后可在对话里指定该公众号，交给 Agent 编辑或发表。发表和群发以账号的接口权限为准。',
];

/**
 * Has its own action runner, so its busy state and notice are separate from those of the scan
 * above.
 */
function LocalGuide({ request, connected }: LocalGuideProps) {
  const [actions] = useState(() =>
    createActionRunner((error) => getErrorMessage(error) || '连接验证失败。'),
  );
  const isBusy = useStore(actions.isBusy);
  const notice = useStore(actions.notice);
  const part = useFocusKept<HTMLDivElement>(isBusy);

  // `finally` passes the result or the rejection on, so `perform` still learns of a failure after
  // the change has been announced.
  const run = (operation: string, data: object) =>
    // The accounts are read again after a refusal, too: another window may have changed them.
    void actions.perform(() => request(operation, data).finally(notifyChannelAccountsChanged));

  return (
    <div ref={part} tabIndex={-1} className="outline-none focus-visible:shadow-none">
      <DisclosureSection label="本机接入教程">
        <ol className="grid list-decimal gap-1.5 pl-5 text-pretty">
          {steps.map((step) => (
            <li key={step}>{step}</li>
          ))}
        </ol>
        <Button
          variant="outline"
          size="sm"
          className="justify-self-start"
          onClick={() => void desktopBridge.openExternal(channelPages.weChatDevelopers)}
        >
          打开微信开发者平台
        </Button>
        {connected ? (
          <Button
            variant="outline"
            size="sm"
            className="justify-self-start"
            disabled={isBusy}
            onClick={() => run('disconnect', { account: connected })}
          >
            移除本机授权
          </Button>
        ) : (
          <WeChatCredentialsForm
            busy={isBusy}
            onConnect={(appId, secret) => run('connect', { appId, secret })}
          />
        )}
        <NoticeText notice={notice} />
      </DisclosureSection>
    </div>
  );
}
