/*
 * Maps a task's status to a badge with its label and tone.
 */
import { Badge } from '../../shell/ui/Badge.tsx';
import { type TaskStatus, taskStatusLabels } from './workbenchTasks.ts';

/**
 * The `satisfies` check makes a newly added status fail type checking until it has a tone.
 */
const tones = {
  draft: 'neutral',
  review: 'info',
  revise: 'warning',
  approved: 'success',
  published: 'neutral',
} as const satisfies Record<TaskStatus, string>;

export function TaskStatusBadge({ status }: { status: TaskStatus }) {
  return <Badge tone={tones[status]}>{taskStatusLabels[status]}</Badge>;
}
