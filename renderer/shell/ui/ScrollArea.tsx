/*
 * Draws a scrolling box and lets a ScrollFollower keep its viewport at the end of growing content.
 * The component holds the elements and the follower holds the scroll state, so the follower's
 * changes cause no render here. Scroll events, resizes of the content and renders with autoScroll
 * on all lead to the follower, which decides whether to jump. The parent steers through the handle
 * in `ref`.
 */
import { ScrollArea as BaseScrollArea } from '@base-ui/react/scroll-area';
import {
  type ComponentProps,
  type Ref,
  type RefObject,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { classes } from '../classes.ts';
import { ScrollFollower } from './scrollFollow.ts';

export interface ScrollAreaHandle {
  scrollToBottom: () => void;
  scrollToPosition: (top: number) => void;
  isAtBottom: () => boolean;
  isFollowing: boolean;
  viewportRef: RefObject<HTMLDivElement | null>;
}

interface ScrollAreaProps extends Omit<ComponentProps<'div'>, 'ref'> {
  ref?: Ref<ScrollAreaHandle>;
  /** Stays at the end of growing content until the user scrolls up. */
  autoScroll?: boolean;
  /**
   * Gets the following state, not the position. scrollToBottom() reports true even if the view was
   * following already.
   */
  onScrollChange?: (following: boolean) => void;
  /** Spacing steps around the content. */
  paddingX?: number;
  paddingY?: number;
  handleScroll?: (viewport: HTMLDivElement) => void;
}

/**
 * Undefined stays undefined and 0 stays 0, so neither builds a calc(); 4 gives
 * "calc(var(--spacing) * 4)".
 */
const step = (steps: number | undefined) => steps && `calc(var(--spacing) * ${steps})`;

export function ScrollArea({
  ref,
  className,
  children,
  autoScroll = false,
  onScrollChange,
  paddingX,
  paddingY,
  handleScroll,
  ...rest
}: ScrollAreaProps) {
  // The initializer makes one follower for the life of the component, so effects that depend on it
  // do not run again on later renders.
  const [follower] = useState(() => new ScrollFollower());
  const [scrolled, setScrolled] = useState(false);
  const viewportRef = useRef<HTMLDivElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);

  useImperativeHandle(
    ref,
    () => ({
      scrollToBottom: () => follower.scrollToBottom(),
      // This causes an ordinary scroll event, so a jump far up ends the following just as the
      // user's own scrolling does.
      scrollToPosition: (top) => viewportRef.current?.scrollTo({ top, behavior: 'instant' }),
      isAtBottom: () => follower.isAtBottom,
      // A getter, because the handle is built once per follower: a plain property would keep the
      // value of that moment.
      get isFollowing() {
        return follower.isFollowing;
      },
      viewportRef,
    }),
    [follower],
  );

  useEffect(() => {
    const viewport = viewportRef.current;
    const content = contentRef.current;
    if (!viewport || !content) return;
    const detach = follower.attach(viewport);
    // Text that streams in and pictures that load grow without a render of this component.
    const observer = new ResizeObserver(() => follower.checkGrowth());
    observer.observe(content);
    return () => {
      observer.disconnect();
      detach();
    };
  }, [follower]);

  // Without a dependency list this runs after every render, so the follower has the latest
  // callback. On mount it runs before the effect above has attached the viewport; the observer's
  // first report then brings the height.
  useLayoutEffect(() => {
    follower.configure(autoScroll, onScrollChange);
    if (autoScroll) follower.checkGrowth();
  });

  return (
    <BaseScrollArea.Root
      data-slot="scroll-area"
      data-scrolled={scrolled}
      className={classes('relative overflow-hidden', className)}
      {...rest}
    >
      <BaseScrollArea.Viewport
        ref={viewportRef}
        className="size-full overscroll-contain rounded-[inherit] focus-visible:shadow-none"
        onScroll={({ currentTarget }) => {
          // The follower goes first, so a parent that asks the handle inside its own handleScroll
          // gets the state after this scroll.
          follower.handleScroll();
          setScrolled(currentTarget.scrollTop > 0);
          handleScroll?.(currentTarget);
        }}
      >
        <BaseScrollArea.Content
          ref={contentRef}
          style={{ minWidth: 0, paddingInline: step(paddingX), paddingBlock: step(paddingY) }}
        >
          {children}
          {autoScroll && <div className="h-px" />}
        </BaseScrollArea.Content>
      </BaseScrollArea.Viewport>
      <BaseScrollArea.Scrollbar
        orientation="vertical"
        // The scroll bar stands above the headings that stay at the top.
        className="z-3 m-0.5 flex w-2 justify-center opacity-0 transition-opacity duration-150 data-hovering:opacity-100 data-scrolling:opacity-100"
      >
        <BaseScrollArea.Thumb className="w-1.5 rounded-full bg-border-tertiary/60 hover:bg-border-tertiary" />
      </BaseScrollArea.Scrollbar>
      <BaseScrollArea.Corner />
    </BaseScrollArea.Root>
  );
}
