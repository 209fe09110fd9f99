import type { Ref } from 'react';

/** Holds an editor and its context menu, which takes its colours from the class. */
export function EditorSurface({ ref }: { ref: Ref<HTMLDivElement> }) {
  return (
    <div
      ref={ref}
      className="monaco-component relative min-h-0 flex-1"
      onContextMenu={(event) => event.stopPropagation()}
    />
  );
}
