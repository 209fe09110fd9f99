import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useListPlace } from '../../shell/ui/useListPlace.ts';
import { keepFocusInRows } from '../../shell/ui/keepFocusInRows.ts';
import type { DayGroup } from './dayGroups.ts';
import { columnsIn, daysBetween, GAP_PX, placeDays } from './dayLayout.ts';
import { SessionItem, type SessionItemActions } from './SessionItem.tsx';

/** Cards are drawn this far beyond the window, and others each time it has moved one step. */
const AHEAD_PX = 250;
const STEP_PX = 125;

interface DaysProps {
  days: readonly DayGroup[];
  actions: SessionItemActions;
}

/** The sessions by day. However many there are, only those near the window are drawn. */
export function Days({ days, actions }: DaysProps) {
  const list = useRef<HTMLDivElement>(null);
  const [columns, setColumns] = useState(1);
  /** The height in the list at which the window begins. */
  const [start, setStart] = useState(0);
  const placed = useMemo(() => placeDays(days, columns), [days, columns]);
  const last = placed.at(-1);
  const look = useCallback(({ top, width }: DOMRect) => {
    setColumns(columnsIn(width));
    setStart(Math.floor(-top / STEP_PX) * STEP_PX);
  }, []);
  useListPlace(list, look);

  useEffect(() => keepFocusInRows(list.current), []);

  const end = start + STEP_PX + window.innerHeight;
  return (
    <div ref={list} className="relative" style={{ height: last && last.top + last.height }}>
      {daysBetween(placed, columns, start - AHEAD_PX, end + AHEAD_PX).map((day) => (
        <section
          key={day.date}
          className="absolute inset-x-0"
          style={{ top: day.top, height: day.height }}
        >
          <h2 className="sticky top-0 z-1 h-9 bg-background-primary pt-2.5 text-xs text-text-secondary">
            {day.label}
          </h2>
          <ul
            className="grid"
            style={{
              gap: GAP_PX,
              gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
              paddingTop: day.offset,
            }}
          >
            {day.shown.map((session, index) => (
              <SessionItem
                key={session.id}
                session={session}
                place={day.first + index + 1}
                count={day.sessions.length}
                actions={actions}
              />
            ))}
          </ul>
        </section>
      ))}
    </div>
  );
}
