import { useEffect, useRef } from 'react';
import { EditorSurface } from '../code/EditorSurface.tsx';
import { showDiff } from './diffView.ts';

interface CompareProps {
  /** Decides the language. */
  path: string;
  diff: string;
  /** Side by side; else the old lines stand above the new ones. */
  split: boolean;
}

export function Compare({ path, diff, split }: CompareProps) {
  const surface = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (surface.current) return showDiff(surface.current, path, diff, split);
  }, [path, diff, split]);
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <EditorSurface ref={surface} />
      {/* Most comparisons are over before its text shows. */}
      <output className="absolute inset-0 hidden bg-background-primary py-8 text-center text-sm text-text-secondary transition-[color] delay-300 starting:text-transparent [[aria-busy=true]+&]:block">
        正在对比…
      </output>
    </div>
  );
}
