import { memo, useRef } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { Disclosure } from '../../shell/ui/Disclosure.tsx';
import { MarkdownContent } from '../../chat/markdown/MarkdownContent.tsx';
import { CopyMessageButton } from '../../chat/messages/CopyMessageButton.tsx';
import { modelDisplayName } from '../../models/predefinedModels.ts';
import { appIconUrl } from '../../shell/ui/images.tsx';
import type { PhoneMessageRecord } from './phoneMessages.ts';

const isWebPage = (url: string) => /^https?:\/\//i.test(url);

function Sources({ search }: { search: NonNullable<PhoneMessageRecord['search']> }) {
  const { mode, sources } = search;
  const kind = mode === 'deep' ? '深度搜索' : '联网搜索';
  return (
    <Disclosure summary={`${kind} · ${sources.length} 个来源`}>
      <ol className="pb-1">
        {sources.map(({ url, title, read }, index) => (
          <li key={url}>
            <button
              type="button"
              title={url}
              disabled={!isWebPage(url)}
              className="min-h-6 max-w-full truncate rounded-sm text-left text-text-info hover:underline disabled:text-text-secondary disabled:no-underline"
              onClick={() => void desktopBridge.openExternal(url)}
            >
              [{index + 1}] {title || url} · {read ? '网页正文' : '检索摘要'}
            </button>
          </li>
        ))}
      </ol>
    </Disclosure>
  );
}

interface PhoneMessageProps {
  message: PhoneMessageRecord;
  /** What becomes of the answer while it is written. */
  status?: string;
}

/** One message of a conversation on the phone. */
export const PhoneMessage = memo(function PhoneMessage({ message, status }: PhoneMessageProps) {
  const { role, content, failed, search, points, model } = message;
  const text = useRef<HTMLDivElement>(null);
  if (role === 'user') {
    return (
      <div className="ov-piece">
        <div className="ml-auto grid w-fit max-w-[85%] min-w-0 justify-items-end gap-1">
          <div
            ref={text}
            className="max-w-full min-w-0 rounded-xl bg-background-tertiary px-3.5 py-2"
          >
            <MarkdownContent content={content} localDocument className="leading-6" />
          </div>
          <span className="flex items-center gap-2 text-xs text-text-tertiary">
            {failed && <span className="text-text-danger">本轮未完成，请核对执行记录。</span>}
            <CopyMessageButton text={content} contentRef={text} />
          </span>
        </div>
      </div>
    );
  }
  return (
    <article className="ov-piece">
      <header className="flex min-h-7 items-center gap-2 text-sm text-text-secondary">
        <img src={appIconUrl} alt="" className="size-5 shrink-0" />
        <b className="text-text-primary">Orvane</b>
        {status && (
          <>
            <output>{status}</output>
            <span className="ov-pulse" />
          </>
        )}
      </header>
      <div className="pl-7">
        {content && (
          <div ref={text} className="agent-message-bubble">
            <MarkdownContent content={content} growing={status !== undefined} />
          </div>
        )}
        {search && search.sources.length > 0 && <Sources search={search} />}
        {status === undefined && (
          <footer className="flex min-h-6 items-center gap-2 text-xs text-text-tertiary tabular-nums">
            {content && <CopyMessageButton compact text={content} contentRef={text} />}
            {typeof points === 'number' && <span>已消耗 {points} 积分</span>}
            {model && <span>{modelDisplayName(model)}</span>}
          </footer>
        )}
      </div>
    </article>
  );
});
