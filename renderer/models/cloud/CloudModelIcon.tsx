/*
 * Picks the small icon in front of a model's row. A preset is drawn by its number; another row
 * gets a mark drawn here if its id starts with a known prefix, or else a general icon. The icons
 * are hidden from screen readers, so the row's text has to carry the meaning.
 */
import { Box, Cpu, Gem, type LucideIcon, Scale, Zap } from 'lucide-react';
import type { ReactNode } from 'react';
import type { CloudModelRow } from './cloudModelRows.ts';

/**
 * Indexed by row.preset, so the order counts: preset 1 gets Scale.
 */
const presetIcons: readonly LucideIcon[] = [Zap, Scale, Gem];

/** The same shape several times around the centre. */
function Turned({ count, children }: { count: number; children: ReactNode }) {
  // The copies share a full turn evenly around 12,12, the middle of the 24 by 24 view box: a count
  // of 12 gives steps of 30 degrees, 6 gives 60.
  return Array.from({ length: count }, (_, index) => (
    <g key={index} transform={`rotate(${(index * 360) / count} 12 12)`}>
      {children}
    </g>
  ));
}

/**
 * The first prefix that fits wins, so a longer prefix must stand before a shorter one that it
 * begins with.
 */
const marks: readonly { prefix: string; mark: ReactNode }[] = [
  {
    prefix: 'claude',
    mark: (
      <Turned count={12}>
        <path fill="currentColor" d="M11.1 12 11.4 3.2q.6-.9 1.2 0L12.9 12z" />
      </Turned>
    ),
  },
  {
    prefix: 'gemini',
    mark: <path fill="currentColor" d="M12 2q1 9 10 10-9 1-10 10-1-9-10-10 9-1 10-10z" />,
  },
  {
    prefix: 'gpt',
    mark: (
      <Turned count={6}>
        <path
          fill="none"
          stroke="currentColor"
          strokeWidth="1.75"
          strokeLinecap="round"
          d="M9.2 9.6V6.4a3.6 3.6 0 0 1 7-1.2"
        />
      </Turned>
    ),
  },
];

/** Tells the makers of models apart, and the presets. */
export function CloudModelIcon({ row }: { row: Pick<CloudModelRow, 'id' | 'preset'> }) {
  const mark = marks.find(({ prefix }) => row.id.startsWith(prefix))?.mark;
  // A preset keeps its own icon even when the id of its present model has a mark.
  if (row.preset === undefined && mark) {
    return (
      <svg viewBox="0 0 24 24" className="size-4 shrink-0" aria-hidden>
        {mark}
      </svg>
    );
  }
  const modelIcon = row.id.startsWith('nemotron-') ? Cpu : Box;
  // A preset number beyond the three icons gives undefined and falls back to Box.
  const Icon = (row.preset === undefined ? modelIcon : presetIcons[row.preset]) ?? Box;
  return <Icon className="size-4 shrink-0" strokeWidth={1.75} aria-hidden />;
}
