import { useState, useSyncExternalStore } from 'react';
import {
  answerPermissionRequest,
  getPermissionRequestOptions,
  getPermissionRequestsVersion,
  type PermissionDecision,
  subscribePermissionRequests,
} from '../../agent/decisions/permissions.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { createStore, useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';

const toolApprovalButtonsMessages = defineMessages({
  allowOnce: { id: 'toolApprovalButtons.allowOnce', defaultMessage: 'Allow Once' },
  alwaysAllow: { id: 'toolApprovalButtons.alwaysAllow', defaultMessage: 'Always Allow' },
  deny: { id: 'toolApprovalButtons.deny', defaultMessage: 'Deny' },
  allowedOnce: { id: 'toolApprovalButtons.allowedOnce', defaultMessage: 'Allowed once' },
  alwaysAllowed: { id: 'toolApprovalButtons.alwaysAllowed', defaultMessage: 'Always allowed' },
  denied: { id: 'toolApprovalButtons.denied', defaultMessage: 'Denied' },
  deniedOnce: { id: 'toolApprovalButtons.deniedOnce', defaultMessage: 'Denied once' },
  cancelled: { id: 'toolApprovalButtons.cancelled', defaultMessage: 'Cancelled' },
  staleApprovalRequest: {
    id: 'toolApprovalButtons.staleApprovalRequest',
    defaultMessage: 'This approval request is no longer active.',
  },
});

const outcomes: Readonly<Record<PermissionDecision, keyof typeof toolApprovalButtonsMessages>> = {
  allow_once: 'allowedOnce',
  allow_session: 'allowedOnce',
  always_allow: 'alwaysAllowed',
  always_deny: 'denied',
  deny_once: 'deniedOnce',
  cancel: 'cancelled',
};

/** What was decided in this window: the list may draw an answered request again. */
const approvalDecisionCache = createStore<ReadonlyMap<string, PermissionDecision>>(new Map());

interface ApprovalButtonsProps {
  sessionId: string;
  generation?: string | undefined;
  /** The tool call id. */
  id: string;
  toolName: string;
  /** A warning about this one call: it cannot be allowed for always. */
  prompt?: string | undefined;
  /** It was answered already. */
  isClicked?: boolean;
}

/** The choices of a permission request inside the conversation. */
export function ApprovalButtons({
  sessionId,
  generation,
  id,
  toolName,
  prompt,
  isClicked = false,
}: ApprovalButtonsProps) {
  const { formatMessage } = useIntl();
  const key = generation ?? id;
  const decision = useStore(approvalDecisionCache, (decisions) => decisions.get(key));
  const [staleKey, setStaleKey] = useState<string>();
  useSyncExternalStore(subscribePermissionRequests, getPermissionRequestsVersion);
  const request = getPermissionRequestOptions(sessionId, id, generation ?? '');
  const offers = (kind: string) =>
    !request || request.options.some((option) => option.kind === kind);

  if (decision) {
    return (
      <div className="text-sm text-text-secondary">
        {toolName} - {formatMessage(toolApprovalButtonsMessages[outcomes[decision]])}
      </div>
    );
  }
  if (isClicked) return null;

  const decide = (chosen: PermissionDecision) => {
    try {
      if (answerPermissionRequest(sessionId, id, generation ?? '', chosen)) {
        approvalDecisionCache.set(new Map(approvalDecisionCache.get()).set(key, chosen));
        setStaleKey(undefined);
      } else {
        setStaleKey(key);
      }
    } catch (error) {
      console.error('Error confirming tool action:', error);
    }
  };
  return (
    <div className="grid gap-2">
      <div className="flex flex-wrap gap-2">
        {offers('allow_once') && (
          <Button size="sm" onClick={() => decide('allow_once')}>
            {formatMessage(toolApprovalButtonsMessages.allowOnce)}
          </Button>
        )}
        {!prompt && offers('allow_always') && (
          <Button size="sm" variant="outline" onClick={() => decide('always_allow')}>
            {formatMessage(toolApprovalButtonsMessages.alwaysAllow)}
          </Button>
        )}
        <Button
          size="sm"
          variant="outline"
          onClick={() => decide(offers('reject_once') ? 'deny_once' : 'cancel')}
        >
          {formatMessage(toolApprovalButtonsMessages.deny)}
        </Button>
      </div>
      {staleKey === key && (
        <div role="alert" className="text-xs text-text-danger">
          {formatMessage(toolApprovalButtonsMessages.staleApprovalRequest)}
        </div>
      )}
    </div>
  );
}
