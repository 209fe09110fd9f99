import { useEffect, useRef, useState } from 'react';

/**
 * A text that changes many times a second, drawn at most once in each interval while it is active.
 * The first piece shows at once, the last within one interval.
 */
export function useThrottledText(value: string, active: boolean, interval = 50): string {
  const [drawn, setDrawn] = useState(value);
  const newest = useRef(value);
  const lastDrawn = useRef(value);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  if (!active && drawn !== value) setDrawn(value);

  useEffect(() => {
    newest.current = value;
    if (!active) {
      lastDrawn.current = value;
      clearTimeout(timer.current);
      timer.current = undefined;
      return;
    }
    const draw = () => {
      timer.current = undefined;
      if (newest.current === lastDrawn.current) return;
      lastDrawn.current = newest.current;
      setDrawn(newest.current);
      timer.current = setTimeout(draw, interval);
    };
    if (timer.current === undefined) draw();
  }, [value, active, interval]);

  useEffect(() => () => clearTimeout(timer.current), []);
  return active ? drawn : value;
}
