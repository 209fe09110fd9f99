/*
 * Stacks a heading, whatever children the caller passes and one button for each action. It keeps
 * no state: a click hands the whole starter object to selectStarter, and what becomes of its
 * prompt is up to the caller.
 */
import type { ReactNode } from 'react';
import { defaultTaskStarters, type TaskStarter } from './taskStarters.ts';

interface TaskStartersProps {
  headline: string;
  /**
   * Left out, the default starters appear. An empty array is not the same: it draws no buttons and
   * no row, so no margin is left under the children.
   */
  actions?: readonly TaskStarter[];
  selectStarter: (starter: TaskStarter) => void;
  disabled?: boolean;
  /** Stands between the heading and the starters. */
  children?: ReactNode;
}

/** The heading of an empty screen with the tasks that can be begun from it. */
export function TaskStarters({
  headline,
  actions = defaultTaskStarters,
  selectStarter,
  disabled,
  children,
}: TaskStartersProps) {
  // The widths make up for the 8 px gap: two in a row give up 8 / 2 = 4 px each, four give up 3 ×
  // 8 / 4 = 6 px each. What counts is the width of this container, not of the window.
  return (
    <div className="@container">
      <h1 className="text-center text-heading-xl font-semibold text-balance">{headline}</h1>
      {children}
      {actions.length > 0 && (
        <div className="mt-7 flex flex-wrap justify-center gap-2">
          {actions.map((starter) => (
            <button
              key={starter.label}
              type="button"
              disabled={disabled}
              title={starter.label}
              className="flex h-10 w-[calc(50%-4px)] items-center gap-2 rounded-lg bg-background-secondary px-3 text-sm transition-colors duration-[120ms] not-disabled:hover:bg-background-tertiary disabled:opacity-50 @xl:w-[calc(25%-6px)]"
              onClick={() => selectStarter(starter)}
            >
              {starter.icon && (
                <starter.icon
                  aria-hidden
                  strokeWidth={1.75}
                  className="size-4 shrink-0 text-text-secondary"
                />
              )}
              <span className="truncate">{starter.label}</span>
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
