import { useState } from 'react';
import { formatMatrixUtcTime } from '../matrixRecords.ts';
import { payloadEntries } from './payloadEntries.ts';

/** What the owner decides about: each post, and below them everything as it was filed. */
export function PayloadView({ payload }: { payload: unknown }) {
  const [isOpen, setOpen] = useState(false);
  const entries = payloadEntries(payload);
  return (
    <div className="grid grid-cols-1 gap-2">
      <ol className="divide-y">
        {entries.map((entry, index) => (
          <li key={index} className="py-1.5 wrap-anywhere">
            <p>{entry.title || '（无标题）'}</p>
            <p className="text-xs text-text-secondary tabular-nums">
              {entry.isTraffic ? '流量账号' : '达人账号'} {entry.account} · {entry.material} ·{' '}
              {entry.schedule ? formatMatrixUtcTime(entry.schedule) : '尽快执行'}
            </p>
            {entry.product && (
              <p className="text-xs text-text-secondary tabular-nums">商品 {entry.product}</p>
            )}
            {entry.audience && <p className="text-xs text-text-secondary">{entry.audience}</p>}
          </li>
        ))}
      </ol>
      {entries.length === 0 && (
        <p className="text-text-secondary">没有可以识别的作品，请查看全部发布参数。</p>
      )}
      <details onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
        <summary className="cursor-pointer text-xs text-text-secondary">
          查看全部发布参数（时间为 UTC）
        </summary>
        {isOpen && (
          <pre className="mt-1 max-h-80 overflow-auto rounded-md bg-background-secondary p-2 text-xs whitespace-pre-wrap select-text wrap-anywhere">
            {JSON.stringify(payload, null, 2)}
          </pre>
        )}
      </details>
    </div>
  );
}
