/*
 * Turns the tool call by which a sub-agent hands in its structured result into a single line of
 * status. The response and the streaming flag are reduced to a tool call status, the status to a
 * text key, and that key picks both the message and the icon before it. Nothing is kept between
 * renders, so the line follows its props and the locale.
 */
import { X } from 'lucide-react';
import { getToolCallStatus, type ToolCallStatus } from '../../agent/activity/toolActivity.ts';
import type { ToolResponsePart } from '../../agent/message.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Spinner } from '../../shell/ui/Spinner.tsx';

const texts = defineMessages({
  returning: { id: 'finalOutputLine.returning', defaultMessage: 'Returning structured result…' },
  notCollected: {
    id: 'finalOutputLine.notCollected',
    defaultMessage: "Structured result wasn't collected",
  },
  rejected: { id: 'finalOutputLine.rejected', defaultMessage: 'Structured result was rejected' },
  returned: { id: 'finalOutputLine.returned', defaultMessage: 'Returned structured result' },
});

/**
 * A status without an entry here, such as success, falls back to 'returned' in the component. A
 * newly added status would therefore read as a returned result until it gets its own entry.
 */
const lines: Partial<Record<ToolCallStatus, keyof typeof texts>> = {
  running: 'returning',
  unknown: 'notCollected',
  error: 'rejected',
  cancelled: 'rejected',
};

interface SubagentResultLineProps {
  toolResponse: ToolResponsePart | undefined;
  isStreaming: boolean;
}

/** Stands for the call that hands in a result; the result itself follows as an answer. */
export function SubagentResultLine({ toolResponse, isStreaming }: SubagentResultLineProps) {
  const { formatMessage } = useIntl();
  const line = lines[getToolCallStatus(toolResponse, isStreaming)] ?? 'returned';
  return (
    <p className="flex min-h-7 items-center gap-2 text-sm text-text-secondary">
      {line === 'returning' && <Spinner className="size-3.5" />}
      {line === 'rejected' && <X aria-hidden className="size-3.5 text-text-danger" />}
      {formatMessage(texts[line])}
    </p>
  );
}
