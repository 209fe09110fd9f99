/*
 * Lists authorised channel accounts as rows, each with a logo, a state badge, a line of details
 * and the buttons that fit its state. The component keeps no state: the parent supplies the
 * accounts and does the opening and removing through the two callbacks, which receive the whole
 * account. The `platforms` table gives both the logo and the platform title, so an account of a
 * platform without an entry there would fail to render.
 */
import type { ChannelAccount } from '../../../shared/channelAccounts.ts';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { channelStateLabels } from './channelDirectory.ts';
import { ConnectorLogo } from './ConnectorLogo.tsx';

interface ChannelAccountListProps {
  accounts: readonly ChannelAccount[];
  loading: boolean;
  onOpen: (account: ChannelAccount) => void;
  onRemove: (account: ChannelAccount) => void;
}

/**
 * Pinned to Shanghai time, so the text does not depend on the time zone of the computer. With
 * `h23`, midnight reads 00 and not 24.
 */
const verifiedAt = new Intl.DateTimeFormat('zh-CN', {
  month: 'numeric',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
  timeZone: 'Asia/Shanghai',
});

const platforms = {
  wechat: { logo: 'wechat-publisher', title: '微信公众号' },
  wecom: { logo: 'wecom-documents', title: '企业微信' },
};

/**
 * Joins the parts that have something to say with a dot; empty ones are filtered out first, so no
 * stray separator appears. The account is left out when it equals the name, which the row shows
 * already. `verified` counts seconds while `format` takes milliseconds: 3600 becomes 3,600,000 and
 * shows 09:00 in Shanghai. Zero or no value leaves the part out.
 */
function detailsOf({ platform, authorization, account, name, verified }: ChannelAccount): string {
  return [
    platforms[platform].title,
    authorization === 'scan' ? '扫码授权' : '本机授权',
    account === name ? '' : account,
    verified ? `验证于 ${verifiedAt.format(verified * 1_000)}` : '',
  ]
    .filter(Boolean)
    .join(' · ');
}

export function ChannelAccountList({
  accounts,
  loading,
  onOpen,
  onRemove,
}: ChannelAccountListProps) {
  // An empty list can mean that the accounts are still being read, so `loading` decides which text
  // appears. Once there are rows, they stay visible during a reload.
  if (accounts.length === 0) {
    return (
      <p className="text-text-secondary">
        {loading ? '正在读取账号…' : '暂无已授权账号。打开对应应用完成授权后，账号会出现在这里。'}
      </p>
    );
  }
  return (
    <ul aria-label="已授权账号" className="divide-y rounded-lg border">
      {accounts.map((account) => {
        const { key, platform, name, state } = account;
        // Decides what the first button does: an account in any other state is offered a new
        // authorisation, a connected `wecom` one leads to its documents, and a connected `wechat`
        // one gets no such button, only the removal.
        const isConnected = state === 'connected';
        return (
          <li key={key} className="flex flex-wrap items-center gap-x-3 gap-y-1 px-3 py-2">
            <ConnectorLogo name={platforms[platform].logo} className="size-7" />
            <div className="min-w-40 flex-1">
              <p className="flex items-center gap-2">
                <b className="min-w-0 truncate" title={name}>
                  {name}
                </b>
                <Badge tone={isConnected ? 'success' : 'danger'}>{channelStateLabels[state]}</Badge>
              </p>
              <p className="text-xs wrap-anywhere text-text-secondary tabular-nums">
                {detailsOf(account)}
              </p>
            </div>
            {(!isConnected || platform === 'wecom') && (
              <Button
                size="sm"
                variant="outline"
                aria-label={isConnected ? undefined : `重新授权${name}`}
                onClick={() => onOpen(account)}
              >
                {isConnected ? '进入文档' : '重新授权'}
              </Button>
            )}
            <Button
              size="sm"
              variant="ghost"
              aria-label={`移除${name}的连接`}
              onClick={() => onRemove(account)}
            >
              移除
            </Button>
          </li>
        );
      })}
    </ul>
  );
}
