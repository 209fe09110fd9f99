/*
 * Shows the latest rows that came from the phone below the chat they belong to, in a section that
 * can be folded. The rows come from usePhoneSyncedRows by session id; autoSync.ts publishes them,
 * together with the id of the message that began the chat's last turn, or an empty string. Each
 * row can be quoted, and a button opens the share panel.
 */
import { Smartphone, TextQuote } from 'lucide-react';
import { type Message, startsTurn } from '../../agent/message.ts';
import { Disclosure } from '../../shell/ui/Disclosure.tsx';
import { MarkdownContent } from '../../chat/markdown/MarkdownContent.tsx';
import { AnswerText } from '../../chat/messages/AnswerFrame.tsx';
import { UserBubble } from '../../chat/messages/UserBubble.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { classes } from '../../shell/classes.ts';
import { openPhoneSharePanel, usePhoneSyncedRows } from './phoneLinks.ts';

const SHOWN_ROWS = 12;

interface PhoneSyncedMessagesProps {
  sessionId: string;
  messages: readonly Message[];
  quote: (text: string) => void;
}

/** What was written on the phone, under the chat that it belongs to; one line once that goes on. */
export function PhoneSyncedMessages({ sessionId, messages, quote }: PhoneSyncedMessagesProps) {
  const { rows, after } = usePhoneSyncedRows(sessionId);
  if (rows.length === 0) return null;
  // Keeps the last rows: of 30, numbers 19 to 30. The summary counts these 12, not all 30.
  const shown = rows.slice(-SHOWN_ROWS);
  // The section starts open while the chat's last turn is still the one published with the rows.
  // An empty after matches no turn, so it starts folded once the chat has moved on or is busy. The
  // key joins turn and rows.length, and a change in either mounts the section anew: defaultOpen
  // counts again and a fold made by hand is forgotten.
  const turn = messages.findLast(startsTurn)?.id;
  return (
    <section aria-label="手机同步消息" className="mt-4 border-t pt-2 pb-4">
      <Disclosure
        // With each turn, and with each news from the phone, the newer ones are in view again.
        key={`${turn} ${rows.length}`}
        defaultOpen={turn === after}
        summary={`手机消息 ${shown.length} 条`}
        chevron="start"
        actions={
          <Button
            size="xs"
            variant="ghost"
            className="shrink-0"
            onClick={() => openPhoneSharePanel(sessionId)}
          >
            <Smartphone aria-hidden />
            手机同步 · 管理授权
          </Button>
        }
      >
        <div className="grid grid-cols-1 gap-4 pt-1">
          {shown.map(({ id, role, content }) => {
            const isUser = role === 'user';
            return (
              <div
                key={id}
                className={classes('grid min-w-0', isUser && 'max-w-[85%] justify-self-end')}
              >
                <span
                  className={classes(
                    'flex items-center gap-1 text-xs text-text-tertiary',
                    isUser && 'justify-self-end',
                  )}
                >
                  手机 · {isUser ? '我' : '助理'}
                  <IconButton size="sm" label="引用" onClick={() => quote(content)}>
                    <TextQuote aria-hidden />
                  </IconButton>
                </span>
                {isUser ? (
                  <UserBubble text={content}>
                    <MarkdownContent
                      content={content}
                      localDocument
                      className="leading-6 whitespace-pre-wrap"
                    />
                  </UserBubble>
                ) : (
                  <AnswerText text={content} />
                )}
              </div>
            );
          })}
        </div>
      </Disclosure>
    </section>
  );
}
