import { CircleAlert, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { classes } from '../../shell/classes.ts';

interface AnswerNoticeProps {
  title: string;
  text: string;
  /** Nothing went wrong, but the user has to do something. */
  isWarning?: boolean;
  /** What can be done about it. */
  children: ReactNode;
}

/** Stands in place of an answer, or under what there is of one. */
export function AnswerNotice({ title, text, isWarning = false, children }: AnswerNoticeProps) {
  const Icon = isWarning ? TriangleAlert : CircleAlert;
  return (
    <section
      className={classes(
        'flex flex-wrap items-start gap-x-2.5 gap-y-2 rounded-lg border px-3 py-2.5 text-sm',
        isWarning ? 'border-border-warning/55 bg-attention' : 'border-border-danger/55',
      )}
    >
      <Icon
        aria-hidden
        className={classes(
          'mt-0.5 size-4 shrink-0',
          isWarning ? 'text-text-warning' : 'text-text-danger',
        )}
      />
      <div className="min-w-60 flex-1">
        <b>{title}</b>
        <p className="text-pretty wrap-anywhere text-text-secondary">{text}</p>
      </div>
      {children}
    </section>
  );
}
