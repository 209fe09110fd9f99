import { Smartphone, TextQuote } from 'lucide-react';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { classes } from '../../shell/classes.ts';
import { openPhoneSharePanel, usePhoneSyncedRows } from './phoneLinks.ts';

const SHOWN_ROWS = 12;

interface PhoneSyncedMessagesProps {
  sessionId: string;
  quote: (text: string) => void;
}

/** What was written on the phone, under the chat that it belongs to. */
export function PhoneSyncedMessages({ sessionId, quote }: PhoneSyncedMessagesProps) {
  const rows = usePhoneSyncedRows(sessionId);
  if (rows.length === 0) return null;
  return (
    <section aria-label="手机同步消息" className="mt-7 grid gap-3 border-t pt-3">
      <Button
        size="xs"
        variant="ghost"
        className="justify-self-start"
        onClick={() => openPhoneSharePanel(sessionId)}
      >
        <Smartphone aria-hidden />
        手机同步 · 管理授权
      </Button>
      {rows.slice(-SHOWN_ROWS).map(({ id, role, content }) => {
        const isUser = role === 'user';
        return (
          <div
            key={id}
            className={classes(
              'grid max-w-[85%] gap-0.5',
              isUser && 'justify-items-end justify-self-end',
            )}
          >
            <span className="text-xs text-text-tertiary">手机 · {isUser ? '我' : '助理'}</span>
            <div className="flex items-start gap-1">
              <p
                className={classes(
                  'min-w-0 leading-6 whitespace-pre-wrap wrap-anywhere',
                  isUser && 'order-1 rounded-xl bg-background-tertiary px-3.5 py-2',
                )}
              >
                {content}
              </p>
              <IconButton size="sm" label="引用" onClick={() => quote(content)}>
                <TextQuote aria-hidden />
              </IconButton>
            </div>
          </div>
        );
      })}
    </section>
  );
}
