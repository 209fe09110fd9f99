/*
 * Draws a pill with two separate buttons: the wide one shows what is connected and calls `open`,
 * the small cross calls `disconnect`. It keeps no state of its own, so neither click changes the
 * pill until the host passes other `bases` or stops drawing it.
 */
import { X } from 'lucide-react';
import { kindIcons } from '../../shell/kindIcons.ts';
import type { KnowledgeBaseRef } from '../../team/knowledge/knowledgeBindings.ts';

interface KnowledgeChipProps {
  /** At least one. */
  bases: readonly KnowledgeBaseRef[];
  open: () => void;
  disconnect: () => void;
}

export function KnowledgeChip({ bases, open, disconnect }: KnowledgeChipProps) {
  // Feeds both the tooltip and the label. The tooltip joins all the names; the label has the name
  // of a single base, but for 甲 and 乙 just 已连接 2 个知识库.
  const names = bases.map(({ name }) => name);
  return (
    <span className="inline-flex h-7 max-w-52 min-w-0 items-center rounded-md bg-background-secondary text-xs">
      <button
        type="button"
        title={names.join('、')}
        className="inline-flex h-full min-w-0 items-center gap-1.5 rounded-md pl-1.5 transition-colors duration-[120ms] hover:bg-background-tertiary"
        onClick={open}
      >
        <kindIcons.knowledge aria-hidden strokeWidth={2} className="size-[13px] shrink-0" />
        <span className="truncate">
          {names.length === 1 ? names[0] : `已连接 ${names.length} 个知识库`}
        </span>
      </button>
      <button
        type="button"
        aria-label="断开当前对话的知识库"
        title="断开当前对话的知识库"
        className="grid h-full w-6 shrink-0 place-items-center rounded-md text-text-tertiary transition-colors duration-[120ms] hover:bg-background-tertiary hover:text-text-primary"
        onClick={disconnect}
      >
        <X aria-hidden strokeWidth={2} className="size-3" />
      </button>
    </span>
  );
}
