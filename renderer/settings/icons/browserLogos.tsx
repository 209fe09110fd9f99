/*
 * Draws three browser logos as inline svg in a shared 24 by 24 box, scaled by the className of the
 * caller. They are hidden from screen readers, so the name has to be given in text beside them.
 */
import type { ReactNode } from 'react';

interface LogoProps {
  className: string;
}

function Logo({ className, children }: LogoProps & { children: ReactNode }) {
  return (
    <svg viewBox="0 0 24 24" className={className} aria-hidden>
      {children}
    </svg>
  );
}

export function EdgeLogo({ className }: LogoProps) {
  return (
    <Logo className={className}>
      <path d="M1 12a11 11 0 0 0 20.3 5.9c-5.3 2.3-11.8.3-11.8-5.4L8 6z" fill="#1569c0" />
      <path
        d="M1 12a11 11 0 0 1 22-1.5c0 3-2.3 4.8-5.3 4.8-2.7 0-4-.8-3.2-1.8C15.5 9 5 3.5 1 12z"
        fill="#2db8b0"
      />
    </Logo>
  );
}

/**
 * One segment is drawn three times, turned by 0, 120 and 240 degrees about the centre. The circle
 * comes last to cover their inner ends.
 */
export function ChromeLogo({ className }: LogoProps) {
  return (
    <Logo className={className}>
      {['#de4b3c', '#f2b824', '#2f9e55'].map((fill, third) => (
        <path
          key={fill}
          fill={fill}
          transform={`rotate(${third * 120} 12 12)`}
          d="M2.77 6.01A11 11 0 0 1 21.8 7H12l-4.33 7.5z"
        />
      ))}
      <circle cx="12" cy="12" r="4.6" fill="#3b7de0" stroke="white" />
    </Logo>
  );
}

/**
 * The stroke of 5 on a radius of 8.5 makes a ring from 6 to 11.
 */
export function QqBrowserLogo({ className }: LogoProps) {
  return (
    <Logo className={className}>
      <circle cx="12" cy="12" r="8.5" fill="none" stroke="#2a7ff0" strokeWidth="5" />
      <path d="M13 22a3 3 0 0 1-.3-6 4 4 0 0 1 7.6 0 3 3 0 0 1-.3 6z" fill="#b5dcff" />
    </Logo>
  );
}
