/*
 * Shows a failure as an alert with an icon, its text first passed through `explainSystemErrors`.
 */
import { CircleAlert } from 'lucide-react';
import type { Ref } from 'react';
import { explainSystemErrors } from '../failures/systemErrors.ts';

/** What went wrong; nothing for an empty text. */
export function ErrorLine({ ref, text }: { ref?: Ref<HTMLParagraphElement>; text: string }) {
  // `ref` is attached only while there is a text to show.
  if (!text) return null;
  return (
    <p ref={ref} role="alert" className="flex items-start gap-1.5 text-text-danger">
      <CircleAlert className="mt-[3px] size-3.5 shrink-0" aria-hidden />
      <span className="min-w-0 text-pretty wrap-anywhere">{explainSystemErrors(text)}</span>
    </p>
  );
}
