import { type RefObject, useCallback, useEffect, useState } from 'react';
import { keepFocusInRows } from './keepFocusInRows.ts';
import { useListPlace } from './useListPlace.ts';

/** Rows are drawn this far beyond the window, and others each time it has moved one step. */
const AHEAD_PX = 170;
const STEP_PX = 170;

/** The places, from 0, of the rows near the window in a long list with rows of one height. */
export function useNearRows(
  list: RefObject<HTMLElement | null>,
  rowPx: number,
  count: number,
): readonly number[] {
  /** The height in the list at which the window begins. */
  const [start, setStart] = useState(0);
  const look = useCallback(
    ({ top }: DOMRect) => setStart(Math.floor(-top / STEP_PX) * STEP_PX),
    [],
  );
  useListPlace(list, look);
  useEffect(() => keepFocusInRows(list.current), [list]);

  const first = Math.max(0, Math.floor((start - AHEAD_PX) / rowPx));
  const end = Math.ceil((start + STEP_PX + window.innerHeight + AHEAD_PX) / rowPx);
  const drawn = Math.max(0, Math.min(count, end) - first);
  return Array.from({ length: drawn }, (_, index) => first + index);
}
