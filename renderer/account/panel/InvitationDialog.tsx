/*
 * Shows what an invitation earns, how many have succeeded, and the links to share.
 * `InvitationDialog` gets the summary from `useReferrals` and shows a spinner, or an error with a
 * retry button, until there is one. `Invitations` then lays out the figures and, for an agent, a
 * second section with its own link.
 */
import { Copy } from 'lucide-react';
import type { ReferralSummary } from '../../../shared/commerce.ts';
import { useState } from 'react';
import { Button } from '../../shell/ui/Button.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { copyText } from '../copyText.ts';
import { formatPoints } from '../shop/formats.ts';
import { inviteLink, useReferrals } from './referrals.ts';

const yuan = new Intl.NumberFormat('zh-CN', { style: 'currency', currency: 'CNY' });
/**
 * Amounts come in hundredths of a yuan: 1234 is shown as ¥12.34.
 */
const formatFen = (fen: number) => yuan.format(fen / 100);

/**
 * The empty default lets the dialog describe itself before the summary is there. Missing or zero
 * points drop their promise: with only `inviteePoints` set, the general sentence is followed by
 * the friend's reward.
 */
function describeOffer({ points, inviteePoints }: Partial<ReferralSummary> = {}): string {
  const own = points
    ? `每邀请一位好友完成新用户注册，你可获得 ${formatPoints(points)} 积分。`
    : '分享专属链接，好友可用微信注册 Orvane。';
  return inviteePoints ? `${own}好友注册后可获得 ${formatPoints(inviteePoints)} 积分。` : own;
}

export function InvitationDialog({ username, onClose }: { username: string; onClose: () => void }) {
  // Retrying only raises this number, and its new value as an argument is what tells
  // `useReferrals` to ask again.
  const [attempt, setAttempt] = useState(0);
  const { summary, error } = useReferrals(username, attempt);
  return (
    <DialogFrame title="邀请好友" description={describeOffer(summary)} onClose={onClose}>
      {summary ? (
        <Invitations summary={summary} />
      ) : (
        <div className="grid min-h-[104px] place-content-center justify-items-center gap-3 text-text-secondary">
          {error ? (
            <>
              <p role="alert">{error}</p>
              <Button variant="outline" size="sm" onClick={() => setAttempt(attempt + 1)}>
                重试
              </Button>
            </>
          ) : (
            <output className="flex items-center gap-2">
              <Spinner />
              正在读取邀请信息…
            </output>
          )}
        </div>
      )}
    </DialogFrame>
  );
}

function Invitations({ summary }: { summary: ReferralSummary }) {
  // Not every account has an agent. A disabled one still sees its earnings but gets no link to
  // copy.
  const { agent } = summary;
  return (
    <>
      <div className="grid grid-cols-2 gap-2 text-center text-text-secondary *:rounded-lg *:bg-background-secondary *:py-3.5 [&_b]:text-lg [&_b]:text-text-primary [&_b]:tabular-nums">
        <p>
          成功邀请 <b>{summary.invited}</b> 人
        </p>
        <p>
          累计获得 <b>{formatPoints(summary.rewarded)}</b> 积分
        </p>
      </div>
      <CopyField code={summary.code} label="复制邀请链接" />
      {agent && (
        <section className="grid gap-2 border-t pt-4">
          <h3>代理商 · {agent.enabled ? '已启用' : '已停用'}</h3>
          <div className="text-text-secondary tabular-nums">
            <p>
              绑定 {agent.invited} 人 · 累计返现 {formatFen(agent.earned)}
            </p>
            <p>
              已结算 {formatFen(agent.paid)} · 待结算 {formatFen(agent.balance)}
            </p>
          </div>
          {agent.enabled && <CopyField code={agent.code} label="复制代理商链接" />}
        </section>
      )}
    </>
  );
}

/**
 * Serves both kinds of link. The field selects its whole content on focus, so the link can be
 * copied by hand when the clipboard fails, as the failure message suggests. Its accessible name is
 * the button label without the verb.
 */
function CopyField({ code, label }: { code: string; label: string }) {
  const link = inviteLink(code);
  return (
    <div className="flex gap-2">
      <Input
        readOnly
        value={link}
        aria-label={label.replace('复制', '')}
        className="text-sm"
        onFocus={(event) => event.currentTarget.select()}
      />
      <Button
        variant="outline"
        onClick={() => void copyText(link, '邀请链接已复制', '复制失败，请选中链接手动复制')}
      >
        <Copy aria-hidden />
        {label}
      </Button>
    </div>
  );
}
