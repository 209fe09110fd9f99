/*
 * Draws what one publish request contains: a list of its posts, and below it a fold-out with the
 * whole payload as JSON. The payload is read into entries at each render, the ids in them are
 * looked up, and each row combines an entry with the names found. Rows therefore stand there at
 * once with bare ids, and usernames, product titles and cover images join them as the lookups
 * finish.
 */
import { useState } from 'react';
import { showHiddenInText } from '../../../../shared/hiddenCharacters.ts';
import { formatMatrixUtcTime, secureUrl } from '../matrixRecords.ts';
import { payloadEntries, type PayloadEntry } from './payloadEntries.ts';
import { type PayloadNames, usePayloadNames } from './payloadNames.ts';

/** What the owner decides about: each post, and below them everything as it was filed. */
export function PayloadView({ payload }: { payload: unknown }) {
  // Follows the fold-out's own toggle event, so the whole payload is turned into text only while
  // it is open.
  const [isOpen, setOpen] = useState(false);
  const entries = payloadEntries(payload);
  // The entries are a new array at each render. That starts no new lookups, because the hook
  // compares them by their content.
  const names = usePayloadNames(entries);
  return (
    <div className="grid grid-cols-1 gap-2">
      <ol className="divide-y">
        {entries.map((entry, index) => (
          <Entry key={index} entry={entry} names={names} />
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
            {showHiddenInText(JSON.stringify(payload, null, 2))}
          </pre>
        )}
      </details>
    </div>
  );
}

function Entry({ entry, names }: { entry: PayloadEntry; names: PayloadNames }) {
  const { isTraffic, account, pictureCount, videoId, schedule, productIds, productTitle } = entry;
  // An empty account or video id finds nothing here, since the lookups leave empty ids out.
  const username = names.accounts.get(account)?.username;
  const video = names.videos.get(videoId);
  const still = secureUrl(video?.coverImageUrl);
  return (
    <li className="flex items-start gap-2 py-1.5">
      {still && (
        <img
          src={still}
          alt=""
          referrerPolicy="no-referrer"
          className="size-12 shrink-0 rounded-md object-cover"
        />
      )}
      <div className="min-w-0 flex-1 wrap-anywhere">
        <p>{showHiddenInText(entry.title) || '（无标题）'}</p>
        <div className="text-xs text-text-secondary tabular-nums">
          <p>
            {isTraffic ? '流量账号' : '达人账号'}{' '}
            {username ? `@${username}（${account}）` : account} ·{' '}
            {schedule ? formatMatrixUtcTime(schedule) : '尽快执行'}
          </p>
          <p>
            {videoId ? `视频 ${videoId}` : `${pictureCount} 张图片`}
            {video?.createTime && `，${formatMatrixUtcTime(video.createTime)} 上传`}
          </p>
          {productIds.map((id) => (
            <p key={id}>商品 {productText(id, names)}</p>
          ))}
          {productTitle && <p>作品中的商品标题：{showHiddenInText(productTitle)}</p>}
          {entry.audience && <p>{entry.audience}</p>}
        </div>
      </div>
    </li>
  );
}

/**
 * An id that was not found is shown bare. For a price of 9.9 without a currency the template gives
 * " · 9.9 ", and trimEnd takes off the blank that the missing currency leaves behind.
 */
function productText(id: string, { products }: PayloadNames): string {
  const product = products.get(id);
  if (!product) return id;
  const { productTitle, productPrice, currency = '' } = product;
  const price = productPrice === undefined ? '' : ` · ${productPrice} ${currency}`.trimEnd();
  return `${productTitle}（${id}）${price}`;
}
