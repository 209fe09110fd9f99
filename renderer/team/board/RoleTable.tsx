/*
 * Supplies the table frame, cell styles and task button for tables with one row per role. The
 * caller passes the column heads and builds the body rows itself, using the exported cell classes
 * so that they line up with the heads.
 */
import type { ReactNode } from 'react';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { taskName, type WorkbenchTask } from './workbenchTasks.ts';

export const cellClass = 'py-2 pr-4 last:pr-0 text-left';
/**
 * The table applies this to heads listed in `figures`. Body cells in the same column must be given
 * it by the caller.
 */
export const figureClass = `${cellClass} text-right tabular-nums`;

interface RoleTableProps {
  label: string;
  /**
   * Each head is also the React key of its column, so no two may be equal.
   */
  heads: readonly string[];
  /** These columns hold figures. */
  figures?: readonly string[];
  children: ReactNode;
}

export const RoleTable = ({ label, heads, figures = [], children }: RoleTableProps) => (
  <table aria-label={label} className="w-full">
    <thead className="border-b text-xs text-text-tertiary">
      <tr>
        {heads.map((head) => (
          <th
            key={head}
            scope="col"
            className={classes(
              figures.includes(head) ? figureClass : cellClass,
              'font-normal whitespace-nowrap',
            )}
          >
            {head}
          </th>
        ))}
      </tr>
    </thead>
    <tbody>{children}</tbody>
  </table>
);

interface OpenTaskButtonProps {
  task: WorkbenchTask;
  className: string;
  onEdit: (id: string) => void;
}

/**
 * The visible name is cut to the button's width, so the tooltip carries it in full.
 */
export const OpenTaskButton = ({ task, className, onEdit }: OpenTaskButtonProps) => (
  <Button
    variant="outline"
    size="xs"
    title={taskName(task)}
    className={className}
    onClick={() => onEdit(task.id)}
  >
    <span className="truncate">{taskName(task)}</span>
  </Button>
);
