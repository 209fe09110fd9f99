/*
 * Holds the app's picture and two drawn icons. The drawn ones take the colour of the surrounding
 * text and are hidden from screen readers, so a button that shows only such an icon needs a name
 * of its own.
 */
import { classes } from '../classes.ts';
import appIconUrl from './appIcon.png';

export { appIconUrl };

interface ImageProps {
  className?: string;
}

export function AppIcon({ className }: ImageProps) {
  return <img src={appIconUrl} alt="Orvane" className={className} />;
}

/**
 * `size` sets the width and height attributes, over which a size class in className wins.
 */
export function MicrophoneIcon({ className, size = 24 }: ImageProps & { size?: number }) {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth="2"
      strokeLinecap="round"
      strokeLinejoin="round"
      className={className}
      aria-hidden
    >
      <rect x="8.5" y="2.5" width="7" height="12" rx="3.5" />
      <path d="M5.5 11.5a6.5 6.5 0 0 0 13 0M12 18v3.5M8 21.5h8" />
    </svg>
  );
}

/**
 * Sized by class, not by attribute; the even-odd rule leaves the front sheet hollow.
 */
export function CopyIcon({ className }: ImageProps) {
  return (
    <svg
      viewBox="0 0 24 24"
      fill="currentColor"
      className={classes('size-4', className)}
      aria-hidden
    >
      <path d="M5 2h9a3 3 0 0 1 3 3v.5h-2V5a1 1 0 0 0-1-1H5a1 1 0 0 0-1 1v9a1 1 0 0 0 1 1h.5v2H5a3 3 0 0 1-3-3V5a3 3 0 0 1 3-3z" />
      <path
        fillRule="evenodd"
        d="M10 7h9a3 3 0 0 1 3 3v9a3 3 0 0 1-3 3h-9a3 3 0 0 1-3-3v-9a3 3 0 0 1 3-3zm0 2a1 1 0 0 0-1 1v9a1 1 0 0 0 1 1h9a1 1 0 0 0 1-1v-9a1 1 0 0 0-1-1z"
      />
    </svg>
  );
}
