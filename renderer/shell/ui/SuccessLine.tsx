import { CircleCheck } from 'lucide-react';

/** What went well; nothing for an empty text. It stands in an `output`. */
export function SuccessLine({ text }: { text: string }) {
  if (!text) return null;
  return (
    <span className="flex items-start gap-1.5 text-text-secondary">
      <CircleCheck className="mt-[3px] size-3.5 shrink-0 text-text-success" aria-hidden />
      <span className="min-w-0 text-pretty wrap-anywhere">{text}</span>
    </span>
  );
}
