/*
 * Shows the state of a scan authorisation and the buttons that act on it. The scan object made on
 * mount holds status, pending scan and notice in stores; the component subscribes to them and
 * opens the object in an effect, which starts the readings. The buttons call its methods and the
 * results come back through the same stores. `qrOnly` selects a reduced view for a dialog, in
 * which the scan can also begin without a click.
 */
import { useEffect, useState } from 'react';
import type { ChannelPlatform } from '../../../../shared/channelAccounts.ts';
import { useStore } from '../../../lib/store.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { BusySpinner, Spinner } from '../../../shell/ui/Spinner.tsx';
import { useFocusKept } from '../../../shell/ui/useFocusKept.ts';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { NoticeText } from '../../NoticeText.tsx';
import { createScanAuthorization, type ScanAuthorizationState } from './scanAuthorization.ts';

interface ScanAuthorizationProps {
  /** Asks the workbench area `publishing`. */
  request: WorkbenchRequester;
  platform: ChannelPlatform;
  /** Shows only the scan itself: neither a heading nor a way to remove the connection. */
  qrOnly?: boolean;
  /** With `qrOnly`: opens the official window without being asked, where nothing is connected. */
  autoStart?: boolean;
}

/**
 * The `form` wording points to the manual connection as a way out; the `qr` wording leaves that
 * out.
 */
const texts = {
  form: {
    readFailure: '暂时无法读取扫码授权状态。仍可使用手动连接。',
    unavailable: '等待 Orvane 服务端配置官方扫码授权。可使用手动连接。',
  },
  qr: {
    readFailure: '暂时无法读取扫码授权状态。',
    unavailable: '官方扫码授权尚未开通。',
  },
};

/** An administrator authorises an account of the platform on its official page. */
export function ScanAuthorization({
  request,
  platform,
  qrOnly = false,
  autoStart = true,
}: ScanAuthorizationProps) {
  const { readFailure, unavailable } = texts[qrOnly ? 'qr' : 'form'];
  // The initialiser runs once per mount, so a later change of `request`, `platform` or `qrOnly`
  // does not reach the scan object. To switch platform, mount the component anew, for instance
  // with a `key`.
  const [scan] = useState(() => createScanAuthorization(request, platform, readFailure));
  // `open` returns its own cleanup, so unmounting stops the listener and the timer.
  useEffect(() => scan.open(), [scan]);
  const status = useStore(scan.status);
  const isPending = useStore(scan.pending) !== undefined;
  const notice = useStore(scan.actions.notice);
  const part = useFocusKept<HTMLDivElement>(useStore(scan.actions.isBusy));

  // False while `status` is still undefined, so nothing begins before the first successful
  // reading.
  const canBegin = status?.available === true && !status.configured;
  // This can run again when `canBegin` turns true a second time, for example after a connection
  // was removed. `beginByItself` ignores the repeat, so no second window opens unasked.
  useEffect(() => {
    if (qrOnly && autoStart && canBegin) scan.beginByItself();
  }, [scan, qrOnly, autoStart, canBegin]);

  return (
    <div
      ref={part}
      tabIndex={-1}
      className="grid content-start justify-items-start gap-3 outline-none focus-visible:shadow-none"
    >
      {!qrOnly && <h4 className="font-semibold">管理员扫码授权</h4>}
      {!qrOnly && status?.configured && (
        <p className="wrap-anywhere">已连接 {status.name || status.account}</p>
      )}
      {status?.available === false && <p className="text-text-secondary">{unavailable}</p>}
      {qrOnly && !status && !notice && (
        <output className="flex items-center gap-2 text-text-secondary">
          <Spinner className="size-3.5" />
          正在读取授权状态…
        </output>
      )}
      {qrOnly && !status?.available && (status || notice?.isError) && (
        <Button variant="outline" size="sm" onClick={() => scan.refresh()}>
          刷新授权状态
        </Button>
      )}
      {status?.available && (
        <ScanButtons scan={scan} platform={platform} qrOnly={qrOnly} isPending={isPending} />
      )}
      {isPending && notice && !notice.isError ? (
        <output className="flex items-center gap-2 text-text-secondary">
          <Spinner className="size-3.5" />
          {notice.text}
        </output>
      ) : (
        <NoticeText notice={notice} />
      )}
    </div>
  );
}

interface ScanButtonsProps {
  scan: ScanAuthorizationState;
  platform: ChannelPlatform;
  qrOnly: boolean;
  isPending: boolean;
}

/**
 * With `qrOnly` the begin button stays enabled during a pending scan and offers to start over, as
 * there is no cancel button in that view. Without it, a pending scan locks the begin button until
 * it ends or is cancelled, and removal is offered only when no scan is pending.
 */
function ScanButtons({ scan, platform, qrOnly, isPending }: ScanButtonsProps) {
  const isBusy = useStore(scan.actions.isBusy);
  const isConfigured = useStore(scan.status)?.configured === true;
  const beginLabel = isConfigured ? '扫码添加账号' : '扫码授权';
  return (
    <div className="flex flex-wrap gap-2">
      <Button
        size="sm"
        variant={qrOnly ? 'default' : 'outline'}
        // Only there can the user begin anew.
        disabled={isBusy || (isPending && !qrOnly)}
        onClick={() => void scan.begin()}
      >
        {qrOnly && isPending ? '重新扫码' : beginLabel}
      </Button>
      {platform === 'wecom' && isConfigured && (
        <Button
          size="sm"
          variant="outline"
          disabled={isBusy || isPending}
          onClick={() => void scan.verify()}
        >
          验证扫码连接
        </Button>
      )}
      {!qrOnly && isPending && (
        <Button size="sm" variant="ghost" disabled={isBusy} onClick={() => void scan.cancel()}>
          取消本次扫码
        </Button>
      )}
      {!qrOnly && isConfigured && !isPending && (
        <Button size="sm" variant="ghost" disabled={isBusy} onClick={() => void scan.disconnect()}>
          移除扫码连接
        </Button>
      )}
      <BusySpinner busy={isBusy} />
    </div>
  );
}
