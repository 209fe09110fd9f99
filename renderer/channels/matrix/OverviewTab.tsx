/*
 * Shows how the matrix service stands: a heading that depends on whether it is open, three
 * figures, the service lines and a few reviews. All of this is read from the info of the
 * workspace, so the tab keeps no state, and its buttons lead to other tabs through go. Until the
 * service is open, the authorisation card is shown and the reviews are not.
 */
import type { ReactNode } from 'react';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { MatrixAuthorizationCard } from './accounts/MatrixAuthorizationCard.tsx';
import { formatMatrixTime } from './matrixRecords.ts';
import { isOpen } from './matrixState.ts';
import { useMatrixWorkspace } from './matrixWorkspace.ts';

/**
 * Each entry is a pair of heading and line, in that order; `as const` keeps them tuples, so they
 * can be taken apart by position.
 */
const introductions = {
  missing: ['等待接入渠道', '请管理员在 Orvane 后台开通矩阵服务。'],
  inactive: ['开通矩阵运营', '开通套餐后，可管理账号、整理素材和安排定时发布。'],
  active: ['安排下一次发布', '选择授权账号和素材，审核通过后按当地时间排期。'],
} as const;

export function OverviewTab() {
  const { info, go } = useMatrixWorkspace();
  const isReady = isOpen(info);
  // Being open is tested first, and configured only tells the two closed cases apart. Not open but
  // configured gives the inactive pair, neither of them gives the missing one.
  const [heading, line] =
    introductions[isReady ? 'active' : info.configured ? 'inactive' : 'missing'];
  // Counts the reviews in any of the given states: with pending, failed, unknown and failed,
  // count('unknown', 'failed') gives 3.
  const count = (...states: string[]) =>
    info.reviews.filter(({ state }) => states.includes(state)).length;
  return (
    <div className="grid gap-5 text-sm">
      <div className="grid justify-items-start gap-1 rounded-lg border px-4 py-3.5">
        <Badge>TikTok</Badge>
        <h4 className="mt-1 text-md font-semibold">{heading}</h4>
        <p className="text-pretty text-text-secondary">{line}</p>
        <div className="mt-2 flex flex-wrap gap-2">
          {isReady && (
            <Button size="sm" variant="outline" onClick={() => go('accounts')}>
              管理授权账号
            </Button>
          )}
          <Button size="sm" variant="outline" onClick={() => go('plans')}>
            查看套餐与账单
          </Button>
        </div>
      </div>
      {!isReady && <MatrixAuthorizationCard />}
      <dl className="grid grid-cols-3 divide-x">
        <Figure name="可发账号上限">{info.limit}</Figure>
        <Figure name="待审核">{count('pending')}</Figure>
        <Figure name="需核查">{count('unknown', 'failed')}</Figure>
      </dl>
      <section className="grid gap-1">
        <h4 className="font-semibold">服务状态</h4>
        <p className="tabular-nums">
          TikTok · {info.active ? `有效至 ${formatMatrixTime(info.expiresAt)}` : '未开通'} · 已分配{' '}
          {info.capacity} 个账号名额
        </p>
        <p className="text-text-secondary">YouTube · 待接入，暂不支持在此发布</p>
      </section>
      {isReady && <RecentReviews />}
    </div>
  );
}

/**
 * The name comes before its value in the markup, as a description list needs it, and
 * flex-col-reverse puts the value on top on the screen.
 */
function Figure({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div className="flex flex-col-reverse px-3 first:pl-0">
      <dt className="text-xs text-text-tertiary">{name}</dt>
      <dd className="text-heading-lg font-semibold tabular-nums">{children}</dd>
    </div>
  );
}

/**
 * Takes the first four reviews in the order in which info holds them, without sorting, while the
 * figures above count over all of info.reviews.
 */
function RecentReviews() {
  const { info, go } = useMatrixWorkspace();
  return (
    <section>
      <div className="flex items-center justify-between">
        <h4 className="font-semibold">近期审核</h4>
        <Button size="xs" variant="ghost" className="-mr-2" onClick={() => go('reviews')}>
          查看全部
        </Button>
      </div>
      {info.reviews.length === 0 && <p className="py-2 text-text-tertiary">尚未提交发布审核</p>}
      <ul className="divide-y">
        {info.reviews.slice(0, 4).map(({ id, title, actor, createdAt }) => (
          <li key={id} className="py-2">
            <p className="truncate" title={title}>
              {title}
            </p>
            <p className="flex justify-between gap-2 text-xs text-text-tertiary">
              <span className="truncate">{actor}</span>
              <span className="shrink-0 tabular-nums">{formatMatrixTime(createdAt)}</span>
            </p>
          </li>
        ))}
      </ul>
    </section>
  );
}
