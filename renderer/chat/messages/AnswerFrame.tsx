import { type ReactNode, type RefObject, useMemo } from 'react';
import { detectTextDirection } from '../../shell/texts/textDirection.ts';
import { appIconUrl } from '../../shell/ui/images.tsx';
import { MarkdownContent } from '../markdown/MarkdownContent.tsx';
import { CopyMessageButton } from './CopyMessageButton.tsx';

interface AnswerHeaderProps {
  /** The face of whoever answers; our own sign without one. */
  portrait?: ReactNode;
  name?: string | undefined;
  /** How far the answer is. */
  children?: ReactNode;
}

export function AnswerHeader({ portrait, name = 'Orvane', children }: AnswerHeaderProps) {
  return (
    <header className="flex min-h-7 items-center gap-2 text-sm text-text-secondary">
      {portrait ?? <img src={appIconUrl} alt="" className="size-5 shrink-0" />}
      <b className="shrink-0 text-text-primary">{name}</b>
      {children}
    </header>
  );
}

/** A link to a local file whose end has not arrived. */
const OPEN_FILE_LINK = /\[([^\]\n]*)\]\(<?(?:[a-z]:[\\/]|file:\/\/)[^)\n]*$/i;

interface AnswerTextProps {
  text: string;
  growing?: boolean;
  contentRef?: RefObject<HTMLDivElement | null>;
}

export function AnswerText({ text, growing = false, contentRef }: AnswerTextProps) {
  const shown = useMemo(
    () => (growing ? text.replace(OPEN_FILE_LINK, '$1') : text),
    [text, growing],
  );
  const direction = useMemo(() => detectTextDirection(text), [text]);
  return (
    <div ref={contentRef} className="agent-message-bubble" dir={direction}>
      <MarkdownContent content={shown} growing={growing} />
    </div>
  );
}

interface AnswerFooterProps {
  /** What can be copied; nothing while it grows. */
  text: string;
  contentRef: RefObject<Element | null>;
  points: ReactNode;
  model: string | undefined;
}

/** The line under an answer that costs points. */
export function AnswerFooter({ text, contentRef, points, model }: AnswerFooterProps) {
  return (
    <footer className="mt-2 flex h-7 items-center gap-2 text-xs text-text-tertiary has-[button]:-ml-1.5">
      {text && <CopyMessageButton compact text={text} contentRef={contentRef} />}
      {points}
      <span className="flex-1 truncate">{model}</span>
    </footer>
  );
}
