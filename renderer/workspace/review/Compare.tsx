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
  return <EditorSurface ref={surface} />;
}
