/*
 * Marks a change of model with a centred line between two short rules. The names are shown as
 * given, so the caller turns ids into display names.
 */
import { ArrowLeftRight } from 'lucide-react';

export function ModelChangedDivider({ from, to }: { from: string; to: string }) {
  return (
    <output className="my-5 flex items-center justify-center gap-2 text-xs text-text-tertiary before:h-px before:w-8 before:bg-border-primary after:h-px after:w-8 after:bg-border-primary">
      <ArrowLeftRight aria-hidden className="size-3 shrink-0" />
      <span className="min-w-0 text-center">
        模型已从 {from} 更改为 {to}
      </span>
    </output>
  );
}
