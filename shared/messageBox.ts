/** A question that the core asks inside a window. */
export interface MessageBoxRequest {
  title?: string | undefined;
  message: string;
  detail?: string | undefined;
  type?: 'none' | 'info' | 'question' | 'warning' | 'error' | undefined;
  /** Absent: one button of the window's own. */
  buttons?: readonly string[] | undefined;
  defaultId?: number | undefined;
  /** What closing the box means. In a window this is always a valid index. */
  cancelId?: number | undefined;
  checkboxLabel?: string | undefined;
  checkboxChecked?: boolean | undefined;
}

export interface MessageBoxReply {
  /** Index of the chosen button. */
  response: number;
  checkboxChecked: boolean;
}

/**
 * Draws one box: call `reply` with the user's choice; `onCancel` tells when the core has given up
 * on the box, which is then closed without an answer.
 */
export type MessageBoxHandler = (
  request: MessageBoxRequest,
  reply: (answer: MessageBoxReply) => void,
  onCancel: (callback: () => void) => () => void,
) => void;
