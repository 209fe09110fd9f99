/*
 * Watches the draft for a link to a session and, while there is one, offers to put that session's
 * exported record in its place. The export takes time and the draft stays editable meanwhile, so
 * the text is read once to find the session and again before the record goes in. The host gets the
 * whole new draft through `onChange`.
 */
import { TextQuote } from 'lucide-react';
import { useState } from 'react';
import { acpExportSession } from '../../agent/session/sessions.ts';
import { useStore } from '../../lib/store.ts';
import { useIsShown } from '../../lib/useIsShown.ts';
import { Button } from '../../shell/ui/Button.tsx';
import type { Draft } from '../input/drafts.ts';
import { findSessionResumeLink, quoteSessionIntoDraft } from './sessionQuote.ts';

const LONGEST_DRAFT = 16_000;

interface SessionQuoteButtonProps {
  draft: Draft;
  /** Gets the draft with the quotation in it. */
  onChange: (text: string) => void;
}

/** Offers to quote the session that a link in the draft leads to. */
export function SessionQuoteButton({ draft, onChange }: SessionQuoteButtonProps) {
  // Selects the link as a string, not the found object, so the values stay equal while the user
  // types elsewhere.
  const link = useStore(draft, (text) => findSessionResumeLink(text)?.link);
  const [isReading, setReading] = useState(false);
  // A problem is kept with its link, so it disappears once another link comes first in the draft.
  const [last, setProblem] = useState({ link: '', problem: '' });
  const isShown = useIsShown();
  if (!link) return null;
  const problem = last.link === link && last.problem;

  async function quote(): Promise<void> {
    const found = findSessionResumeLink(draft.get());
    if (!found || isReading) return;
    setProblem({ link: '', problem: '' });
    setReading(true);
    // Undefined stands for a failed export; an empty record is a success and gets its own message
    // further on.
    const record = await acpExportSession(found.sessionId, 'markdown').catch(() => undefined);
    setReading(false);
    if (record === undefined) {
      setProblem({ link: found.link, problem: '当前设备无法读取该会话，请检查链接或账号。' });
      return;
    }
    const text = draft.get();
    // Nothing is inserted, and nothing reported, when the button has gone or the user has removed
    // the link.
    if (!isShown() || !text.includes(found.link)) return;
    try {
      onChange(quoteSessionIntoDraft(text, found.link, record, LONGEST_DRAFT));
    } catch (error) {
      setProblem({ link: found.link, problem: (error as Error).message });
    }
  }

  return (
    <div className="mb-2 flex min-w-0 items-center gap-2 text-xs">
      <Button variant="outline" size="xs" disabled={isReading} onClick={() => void quote()}>
        <TextQuote aria-hidden />
        {isReading ? '正在读取…' : '引用会话内容'}
      </Button>
      {problem ? (
        <span role="alert" className="min-w-0 text-text-danger">
          {problem}
        </span>
      ) : (
        <span className="min-w-0 truncate text-text-tertiary">
          将可见记录插入草稿，确认后再发送
        </span>
      )}
    </div>
  );
}
