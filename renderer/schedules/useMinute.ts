/*
 * Re-renders a component as the clock enters a new minute.
 */
import { useEffect, useState } from 'react';

const MINUTE_MS = 60_000;
const currentMinute = () => Math.floor(Date.now() / MINUTE_MS) * MINUTE_MS;

/** The time at which the current minute began. */
export function useMinute(): number {
  const [minute, setMinute] = useState(currentMinute);
  useEffect(() => {
    const rest = minute + MINUTE_MS - Date.now();
    // Waits 5 ms past the boundary, since an unchanged minute would not rerun this effect.
    const timer = setTimeout(() => setMinute(currentMinute()), Math.max(rest, 0) + 5);
    return () => clearTimeout(timer);
  }, [minute]);
  return minute;
}
