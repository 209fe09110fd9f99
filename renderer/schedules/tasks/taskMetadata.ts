/** What this computer knows of a task beside the agent's record. */
export interface LocalTaskMetadata {
  title: string;
  /** The prompt in one line. */
  summary: string;
  project: string;
  model: string;
  localTools: boolean;
  /** How many local paths the task refers to. */
  sourceCount: number;
}

interface TaskMetadata {
  read: (taskId: string) => LocalTaskMetadata | undefined;
  forget: (taskId: string) => void;
}

const none: TaskMetadata = { read: () => undefined, forget: () => undefined };

/** No task has a local record yet: the dialog that writes them is still to be built. */
export function useTaskMetadata(): TaskMetadata {
  return none;
}
