/*
 * Lays out a column that can be closed, with a drag handle on its right edge. Width and open state
 * live in the navigation context; pressing the handle records where the drag began, and an effect
 * then follows the mouse until its button is released. The outer element changes its width while
 * the inner one keeps the full width, so closing clips the content and does not squeeze it.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { classes } from '../classes.ts';
import { useNavigationContext } from '../navigation/NavigationContext.tsx';
import { springTransition } from './spring.ts';

const spring = springTransition(20);

/** The left column, as wide as the user drags it. Closed, its content stays alive. */
export function Sidebar({ children }: { children: ReactNode }) {
  const { isNavExpanded, navWidth, setNavWidth } = useNavigationContext();
  // While this is set, the width transition is off, or the edge would trail behind the pointer.
  const [drag, setDrag] = useState<{ fromX: number; fromWidth: number }>();

  useEffect(() => {
    if (!drag) return;
    // One signal removes both listeners, whether the drag ends or the column unmounts in the
    // middle of it.
    const dragging = new AbortController();
    const { signal } = dragging;
    // Measured from the start of the drag, so errors do not add up: pressed at 238 with a width of
    // 240, a pointer at 300 gives 302.
    const follow = ({ clientX }: MouseEvent) => setNavWidth(drag.fromWidth + clientX - drag.fromX);
    window.addEventListener('mousemove', follow, { signal });
    window.addEventListener('mouseup', () => setDrag(undefined), { signal });
    return () => dragging.abort();
  }, [drag, setNavWidth]);

  return (
    <aside
      className="orvane-sorvel-sidebar relative h-full shrink-0 overflow-hidden motion-reduce:transition-none"
      style={{
        width: isNavExpanded ? navWidth : 0,
        transition: drag ? 'none' : `width ${spring.durationMs}ms ${spring.easing}`,
      }}
    >
      <div
        inert={!isNavExpanded}
        className="flex h-full flex-col border-r pt-[82px]"
        style={{ width: navWidth }}
      >
        {children}
      </div>
      {isNavExpanded && (
        <div
          aria-hidden
          className={classes(
            'absolute inset-y-0 right-0 z-3 w-2 cursor-col-resize transition-colors',
            'hover:bg-border-secondary/50',
            drag && 'bg-border-secondary/50',
          )}
          onMouseDown={(event) => {
            // Stops the browser from selecting text while the handle is dragged.
            event.preventDefault();
            setDrag({ fromX: event.clientX, fromWidth: navWidth });
          }}
        />
      )}
    </aside>
  );
}
