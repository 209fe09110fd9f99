/*
 * Holds the ids and English default texts that the tool step views pass to `formatMessage`. The
 * `{count}` in `activityCount` must keep the name of the value that `ToolLogPanel` hands over.
 */
import { defineMessages } from '../../shell/i18n.ts';

export const toolCallWithResponseMessages = defineMessages({
  viewSubagentSession: {
    id: 'toolCallWithResponse.viewSubagentSession',
    defaultMessage: 'View subagent session',
  },
  code: { id: 'toolCallWithResponse.code', defaultMessage: 'Code' },
  toolResultAlt: { id: 'toolCallWithResponse.toolResultAlt', defaultMessage: 'Tool result' },
  activityCount: {
    id: 'toolCallWithResponse.activityCount',
    defaultMessage: 'Activity ({count})',
  },
  logs: { id: 'toolCallWithResponse.logs', defaultMessage: 'Logs' },
  loadingSpinner: { id: 'toolCallWithResponse.loadingSpinner', defaultMessage: 'Loading spinner' },
});
