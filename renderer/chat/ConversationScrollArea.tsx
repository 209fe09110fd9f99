/*
 * Connects a scrolling element to a ConversationFollower, which hears of scrolling and of clicks
 * on lines that fold, and does the moving. It is made after mounting, when both elements exist,
 * and is reached through a ref that is empty until then.
 */
import { type ReactNode, type Ref, useEffect, useImperativeHandle, useRef } from 'react';
import { classes } from '../shell/classes.ts';
import './chat.css';
import { ConversationFollower } from './conversationScroll.ts';

export interface ConversationScrollHandle {
  scrollToBottom: () => void;
}

interface ConversationScrollAreaProps {
  ref?: Ref<ConversationScrollHandle>;
  className?: string;
  /** Called when content hides behind the upper edge, and when it no longer does. */
  onScrolledChange?: (isScrolled: boolean) => void;
  children: ReactNode;
}

/** Shows a conversation from its end, and stays there while it grows. */
export function ConversationScrollArea({
  ref,
  className,
  onScrolledChange,
  children,
}: ConversationScrollAreaProps) {
  const view = useRef<HTMLDivElement>(null);
  const top = useRef<HTMLDivElement>(null);
  const follower = useRef<ConversationFollower>(null);

  // Looks the follower up at each call, so the handle may be given out before there is one.
  useImperativeHandle(ref, () => ({ scrollToBottom: () => follower.current?.scrollToBottom() }));

  useEffect(() => {
    // The marker's parent is the wrapper around all content, whose growth matters here.
    const content = top.current?.parentElement;
    if (!view.current || !content) return;
    const started = new ConversationFollower(view.current, content);
    follower.current = started;
    return () => started.close();
  }, []);

  useEffect(() => {
    if (!top.current || !onScrolledChange) return;
    // Observing reports once at the start, so the caller learns the first state without any
    // scrolling.
    const edge = new IntersectionObserver(
      ([entry]) => entry && onScrolledChange(!entry.isIntersecting),
      { root: view.current },
    );
    edge.observe(top.current);
    return () => edge.disconnect();
  }, [onScrolledChange]);

  return (
    <div
      ref={view}
      data-search-scroll-area
      className={classes('ov-conversation', className)}
      onScroll={() => follower.current?.handleScroll()}
      onClickCapture={({ target }) => {
        // The capture phase comes before the line's own handler, so aria-expanded still has the
        // old value: "false" means that the line is about to open.
        const line = target instanceof Element && target.closest('[aria-expanded]');
        if (line) follower.current?.holdStill(line, line.ariaExpanded === 'false');
      }}
    >
      <div>
        {/* What comes in above must push nothing down. */}
        <div ref={top} className="h-px [overflow-anchor:none]" />
        {children}
      </div>
    </div>
  );
}
