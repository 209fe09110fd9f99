/*
 * Draws one record of a conversation, either as a bubble with the user's text or as an answer with
 * header, text, sources and footer. The role picks the branch; within an answer, `status` decides
 * whether it is still growing, which puts the status in the header and leaves the footer out. Both
 * branches tie one ref to the rendered text and hand it on together with the raw content.
 */
import { memo, useRef } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { Disclosure, DisclosureBody } from '../../shell/ui/Disclosure.tsx';
import { MarkdownContent } from '../../chat/markdown/MarkdownContent.tsx';
import { AnswerFooter, AnswerHeader, AnswerText } from '../../chat/messages/AnswerFrame.tsx';
import { CopyMessageButton } from '../../chat/messages/CopyMessageButton.tsx';
import { MessageFooter } from '../../chat/messages/MessageFooter.tsx';
import { UserBubble } from '../../chat/messages/UserBubble.tsx';
import { formatPoints } from '../../chat/points/usageReceipts.ts';
import { modelDisplayName } from '../../models/predefinedModels.ts';
import type { PhoneMessageRecord } from './phoneMessages.ts';

/**
 * An address with another scheme, or with none, leaves its button disabled, so a click hands
 * openExternal only http and https addresses.
 */
const isWebPage = (url: string) => /^https?:\/\//i.test(url);

/**
 * The numbers follow the place in the list, starting at [1]. The address is the key of its entry,
 * so the addresses within one search have to differ.
 */
function Sources({ search }: { search: NonNullable<PhoneMessageRecord['search']> }) {
  const { mode, sources } = search;
  // A mode other than `deep`, a missing one included, reads as the plain web search.
  const kind = mode === 'deep' ? '深度搜索' : '联网搜索';
  return (
    <Disclosure chevron="start" summary={`${kind} · ${sources.length} 个来源`}>
      <DisclosureBody>
        <ol>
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
      </DisclosureBody>
    </Disclosure>
  );
}

interface PhoneMessageProps {
  message: PhoneMessageRecord;
  /** What becomes of the answer while it is written. */
  status?: string;
}

/** One message of a conversation on the phone, drawn like those of the chats here. */
export const PhoneMessage = memo(function PhoneMessage({ message, status }: PhoneMessageProps) {
  const { role, content, failed, search, points, model } = message;
  // Made before the branch on the role, since hooks must run in the same order at each render.
  const text = useRef<HTMLDivElement>(null);
  if (role === 'user') {
    return (
      <div className="ov-piece" data-kind="row">
        <div className="group/message ml-auto grid w-fit max-w-[85%] min-w-0 justify-items-end gap-1">
          <UserBubble text={content}>
            <div ref={text}>
              <MarkdownContent
                content={content}
                localDocument
                className="leading-6 whitespace-pre-wrap"
              />
            </div>
          </UserBubble>
          {failed && <p className="text-xs text-text-danger">本轮未完成，请核对执行记录。</p>}
          <MessageFooter className="justify-items-end">
            <CopyMessageButton text={content} contentRef={text} />
          </MessageFooter>
        </div>
      </div>
    );
  }
  // An empty status still counts as growing; the footer waits until the status is undefined.
  const isGrowing = status !== undefined;
  // Zero points are shown too, because the type is tested and not the truth of the number.
  return (
    <article className="ov-piece">
      <AnswerHeader>
        {isGrowing && (
          <>
            <output>{status}</output>
            <span className="ov-pulse" />
          </>
        )}
      </AnswerHeader>
      {content && (
        <div className="mt-1">
          <AnswerText text={content} growing={isGrowing} contentRef={text} />
        </div>
      )}
      {search && search.sources.length > 0 && <Sources search={search} />}
      {!isGrowing && (
        <AnswerFooter
          text={content}
          contentRef={text}
          points={typeof points === 'number' && <span>已消耗 {formatPoints(points)}</span>}
          model={model && modelDisplayName(model)}
        />
      )}
    </article>
  );
});
