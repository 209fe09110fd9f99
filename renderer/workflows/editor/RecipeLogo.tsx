/*
 * Draws the recipe logo as an inline SVG, hidden from screen readers because it is mere
 * decoration.
 */
import { useId } from 'react';

/** A folded page with its steps: two long lines and a short one. */
const LINES = ['M10 13.5h15', 'M10 19h15', 'M10 24.5h7'];

export function RecipeLogo() {
  // An SVG reference such as url(#id) is looked up in the whole document, so each logo on the page
  // needs a gradient id of its own.
  const gradientId = useId();
  return (
    <span className="grid size-8 shrink-0 place-items-center rounded-full border" aria-hidden>
      <svg width="24" viewBox="0 0 35 37" fill="none">
        <defs>
          <linearGradient id={gradientId} x2="0" y2="1">
            <stop stopColor="#595959" />
            <stop offset="1" stopColor="#000" />
          </linearGradient>
        </defs>
        <rect width="35" height="37" rx="14" fill={`url(#${gradientId})`} />
        {LINES.map((line) => (
          <path key={line} d={line} stroke="#fff" strokeWidth="2.5" strokeLinecap="round" />
        ))}
      </svg>
    </span>
  );
}
