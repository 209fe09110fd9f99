/*
 * Draws program output in a scrolling monospaced box. `splitTextBlocks` cuts long text into blocks
 * that are memoised one by one, so growing text redraws only its end.
 */
import { memo, type ReactNode } from 'react';
import { classes } from '../../shell/classes.ts';
import { splitTextBlocks } from './textBlocks.ts';

const outputBox =
  'max-h-80 overflow-y-auto rounded-md bg-background-secondary px-3 py-2 font-mono text-xs leading-5 whitespace-pre-wrap text-text-primary [text-autospace:no-autospace]';

/**
 * `content-visibility` lets the browser skip blocks that are out of view, with 1000px assumed as
 * their height until they are first drawn. The minimum height keeps an empty block as tall as one
 * line.
 */
const TextBlock = memo(function TextBlock({ text }: { text: string }) {
  return (
    <div className="min-h-5 [contain-intrinsic-size:auto_1000px] [content-visibility:auto]">
      {text}
    </div>
  );
});

/** A text as a program wrote it, however long. */
export function OutputText({ text, className }: { text: string; className?: string }) {
  // Text that fits one block goes straight into the box. Positions serve as keys because growing
  // text keeps its earlier blocks in place.
  const blocks = splitTextBlocks(text);
  return (
    <div dir="ltr" className={classes(outputBox, className)}>
      {blocks.length === 1 ? text : blocks.map((block, at) => <TextBlock key={at} text={block} />)}
    </div>
  );
}

/** Like `OutputText`, but it stays at its end, unless the user scrolls up. */
export function GrowingOutputText({ text, className }: { text: string; className?: string }) {
  // The reversed column has a single child, so the blocks inside keep their reading order and only
  // the resting scroll position moves to the end.
  return (
    <div dir="ltr" className={classes(outputBox, 'flex flex-col-reverse', className)}>
      <div>
        {splitTextBlocks(text).map((block, at) => (
          <TextBlock key={at} text={block} />
        ))}
      </div>
    </div>
  );
}

export function OutputSection({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    <section className="grid min-w-0 gap-1">
      <OutputCaption>{caption}</OutputCaption>
      {children}
    </section>
  );
}

export function OutputCaption({ children }: { children: ReactNode }) {
  return <div className="text-xs text-text-tertiary">{children}</div>;
}
