/*
 * Draws the shell's own icons as inline SVG, along with the comet that turns while something
 * loads. The simple icons hand a single path to `FilledIcon`, and all of them take their colour
 * from the surrounding text through `currentColor`. `AnimatedMascot` moves an index through
 * `frames` on a timer, where each frame is the same `Comet` at another angle. Screen readers skip
 * every one of them, so a control that shows only an icon needs a label of its own.
 */
import { useEffect, useState } from 'react';
import { classes } from './classes.ts';

interface IconProps {
  className?: string;
}

/**
 * Sets no size itself: that is left to `className`, which the arrows start off with `size-6`.
 */
function FilledIcon({ className, path }: IconProps & { path: string }) {
  return (
    <svg viewBox="0 0 24 24" fill="currentColor" className={className} aria-hidden>
      <path d={path} />
    </svg>
  );
}

export function ArrowUpIcon({ className }: IconProps) {
  return (
    <FilledIcon
      className={classes('size-6', className)}
      path="M13 7.8V20a1 1 0 1 1-2 0V7.8l-4.8 4.8a1 1 0 0 1-1.4-1.4l6.5-6.5a1 1 0 0 1 1.4 0l6.5 6.5a1 1 0 0 1-1.4 1.4z"
    />
  );
}

export function ArrowDownIcon({ className }: IconProps) {
  return (
    <FilledIcon
      className={classes('size-6', className)}
      path="M11 16.2V4a1 1 0 1 1 2 0v12.2l4.8-4.8a1 1 0 0 1 1.4 1.4l-6.5 6.5a1 1 0 0 1-1.4 0l-6.5-6.5a1 1 0 0 1 1.4-1.4z"
    />
  );
}

/**
 * Unlike the arrows it brings no size class, so the caller's class decides how large it is.
 */
export function CheckIcon({ className = '' }: IconProps) {
  return (
    <FilledIcon
      className={className}
      path="M9.5 17.6a1 1 0 0 1-.7-.3l-4.5-4.5a1 1 0 0 1 1.4-1.4l3.8 3.8 8.8-8.8a1 1 0 0 1 1.4 1.4l-9.5 9.5a1 1 0 0 1-.7.3z"
    />
  );
}

export function CloseIcon({ className = '' }: IconProps) {
  return (
    <FilledIcon
      className={className}
      path="M6.7 5.3 12 10.6l5.3-5.3a1 1 0 0 1 1.4 1.4L13.4 12l5.3 5.3a1 1 0 0 1-1.4 1.4L12 13.4l-5.3 5.3a1 1 0 0 1-1.4-1.4l5.3-5.3-5.3-5.3a1 1 0 0 1 1.4-1.4z"
    />
  );
}

/**
 * Drawn with strokes rather than a fill, hence not a `FilledIcon`. The width and height of 24 hold
 * until a class sets another size.
 */
export function GearIcon({ className }: IconProps) {
  return (
    <svg
      width="24"
      height="24"
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth="2"
      strokeLinecap="round"
      strokeLinejoin="round"
      className={className}
      aria-hidden
    >
      <circle cx="12" cy="12" r="3" />
      <path d="M10.17 4.62L10.59 2.10L13.41 2.10L13.83 4.62L15.92 5.49L18.00 4.00L20.00 6.00L18.51 8.08L19.38 10.17L21.90 10.59L21.90 13.41L19.38 13.83L18.51 15.92L20.00 18.00L18.00 20.00L15.92 18.51L13.83 19.38L13.41 21.90L10.59 21.90L10.17 19.38L8.08 18.51L6.00 20.00L4.00 18.00L5.49 15.92L4.62 13.83L2.10 13.41L2.10 10.59L4.62 10.17L5.49 8.08L4.00 6.00L6.00 4.00L8.08 5.49z" />
    </svg>
  );
}

interface CometProps {
  /** How far round its circle the comet is, in degrees. */
  turn: number;
  /**
   * Width of the view box. The comet is drawn for 19 and shifted by half the difference: at 18 it
   * moves by -0.5, which puts its turning point at 9, again the middle.
   */
  width?: number;
  /**
   * When false, one of the two short side streaks is left out.
   */
  fullTail?: boolean;
}

/** A head with a long streak behind it and a short one at each side. */
function Comet({ turn, width = 19, fullTail = true }: CometProps) {
  return (
    <svg
      width={width}
      height="16"
      viewBox={`0 0 ${width} 16`}
      fill="currentColor"
      className="size-full"
      aria-hidden
    >
      <g transform={`translate(${(width - 19) / 2}) rotate(${turn} 9.5 8)`}>
        <circle cx="13" cy="8" r="2.9" />
        <path d="M9.6 6.3 1.8 8l7.8 1.7a4 4 0 0 1 0-3.4z" />
        <path d="M10.9 4.2 5 3.9l4.9 1.5a4.4 4.4 0 0 1 1-1.2z" />
        {fullTail && <path d="M10.9 11.8 5 12.1l4.9-1.5a4.4 4.4 0 0 0 1 1.2z" />}
      </g>
    </svg>
  );
}

/**
 * Six steps of 60 degrees make a full circle, so the last frame leads smoothly back to this one.
 */
const MascotFrame1 = () => <Comet turn={0} width={18} />;
const MascotFrame2 = () => <Comet turn={60} />;
const MascotFrame3 = () => <Comet turn={120} />;
const MascotFrame4 = () => <Comet turn={180} />;
const MascotFrame5 = () => <Comet turn={240} fullTail={false} />;
const MascotFrame6 = () => <Comet turn={300} />;

const frames = [MascotFrame1, MascotFrame2, MascotFrame3, MascotFrame4, MascotFrame5, MascotFrame6];

interface AnimatedMascotProps extends IconProps {
  /** Milliseconds a frame stays. */
  cycleInterval?: number;
}

/** The comet, turning while something loads. */
export function AnimatedMascot({ className = '', cycleInterval = 150 }: AnimatedMascotProps) {
  const [index, setIndex] = useState(0);
  useEffect(() => {
    // The updater form reads the index shown at that moment, so the timer need not be restarted
    // for each frame. After the last one, (5 + 1) % 6 gives 0.
    const timer = setInterval(
      () => setIndex((shown) => (shown + 1) % frames.length),
      cycleInterval,
    );
    return () => clearInterval(timer);
  }, [cycleInterval]);
  // The index stays between 0 and 5, so there is a frame for it.
  const Frame = frames[index]!;
  return (
    <span
      aria-hidden
      data-frame={index + 1}
      className={classes('inline-block transition-opacity duration-75', className)}
    >
      <span className="block size-4">
        <Frame />
      </span>
    </span>
  );
}
