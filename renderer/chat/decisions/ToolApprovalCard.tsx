/*
 * Asks whether a tool may run, one question at a time. `ToolApprovalCard` follows the store of
 * permission requests and hands the first pending approval to `Approval`, which draws the title,
 * the warning, the arguments and the numbered choices. A choice goes back to the store through
 * `answerPermissionRequest`, and the change there draws the next question or nothing. Whether the
 * last answer came by key is kept in the outer component, because `Approval` is mounted anew for
 * each question.
 */
import { Info, Shield, ShieldAlert } from 'lucide-react';
import { useState, useSyncExternalStore } from 'react';
import type { Message } from '../../agent/message.ts';
import {
  answerPermissionRequest,
  getPermissionRequestsVersion,
  subscribePermissionRequests,
} from '../../agent/decisions/permissions.ts';
import { showHiddenCharacters } from '../../../shared/hiddenCharacters.ts';
import { redactSecrets } from '../../../shared/secretPatterns.ts';
import { isSubRecipeTool } from '../../agent/activity/delegations.ts';
import { foreignToolTitle } from '../../agent/activity/toolActivity.ts';
import { ApprovalArgumentField } from './ApprovalArgumentField.tsx';
import { ApprovalDetail } from './ApprovalDetail.tsx';
import { ApprovalWarning } from './ApprovalWarning.tsx';
import { Disclosure } from '../../shell/ui/Disclosure.tsx';
import { NumberedChoices } from './NumberedChoices.tsx';
import {
  approvalChoices,
  approvalTitle,
  findPendingApprovals,
  isHiddenIn,
  looksThroughFolder,
  type PendingApproval,
} from './toolApprovals.ts';

interface ToolApprovalCardProps {
  messages: readonly Message[];
  sessionId: string;
}

/** The oldest open question whether a tool may run; it stands in the card of the composer. */
export function ToolApprovalCard({ messages, sessionId }: ToolApprovalCardProps) {
  // Only the render it causes matters, not the version it returns: without it, a change of the
  // requests that leaves the props alone would not be drawn.
  useSyncExternalStore(subscribePermissionRequests, getPermissionRequestsVersion);
  const pending = findPendingApprovals(messages, sessionId);
  // Outlives the single question, and also the time without one, since the card stays mounted
  // while it draws nothing. After an answer by key, a question that comes minutes later still
  // takes the focus.
  const [answersByKey, setAnswersByKey] = useState(false);
  const [first] = pending;
  if (!first) return null;
  return (
    <Approval
      key={first.confirmation.generation}
      approval={first}
      count={pending.length}
      sessionId={sessionId}
      // Whoever answers by keyboard goes on so, however late the next question comes. For all others
      // a number is the start of a message.
      takesFocus={answersByKey}
      onAnswer={setAnswersByKey}
    />
  );
}

interface ApprovalProps {
  approval: PendingApproval;
  /**
   * Open questions including this one; the header mentions them from two on.
   */
  count: number;
  sessionId: string;
  takesFocus: boolean;
  onAnswer: (isByKey: boolean) => void;
}

/**
 * Draws one question. Its key is the `generation`, so another question mounts a new
 * `NumberedChoices`, which starts its unread time again and may take the focus. Reusing the old
 * one would let a click meant for the last question answer this one.
 */
function Approval({ approval, count, sessionId, takesFocus, onAnswer }: ApprovalProps) {
  const { confirmation } = approval;
  const { id, generation, toolName, prompt, subagent, arguments: args } = confirmation;
  // The order here sets the numbers: the first choice answers to key 1.
  const choices = approvalChoices(approval);
  // This and `isHidden` are judged once for the whole request and apply to all its arguments
  // alike.
  const isFolder = looksThroughFolder(confirmation);
  const isHidden = isHiddenIn(confirmation);
  // A workflow's author names its parameters.
  const isForeign = foreignToolTitle(toolName) !== undefined || isSubRecipeTool(toolName);
  // The title is a friendlier wording; the icon in the header keeps the tool's real name within
  // reach, with hidden characters made visible.
  const fullName = `工具名称 · ${showHiddenCharacters(toolName, '')}`;
  return (
    <section
      aria-label="访问审核"
      className="flex min-h-0 flex-col overflow-y-auto border-b bg-attention px-3 pt-2.5 pb-2 text-sm"
    >
      <header className="flex min-h-6 shrink-0 items-center gap-2">
        <ShieldAlert aria-hidden className="size-4 shrink-0 text-text-warning" strokeWidth={1.75} />
        <b className="min-w-0 wrap-anywhere">{approvalTitle(confirmation)}需要确认</b>
        {subagent && (
          <span className="min-w-0 shrink-[4] truncate text-xs text-text-secondary">
            来自子代理「{redactSecrets(subagent)}」
          </span>
        )}
        {count > 1 && (
          <span className="shrink-0 text-xs text-text-secondary tabular-nums">共 {count} 项</span>
        )}
        <span title={fullName} className="ml-auto grid size-6 shrink-0 place-items-center">
          {/* oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- it is drawn in place */}
          <Info role="img" aria-label={fullName} className="size-3.5 text-text-secondary" />
        </span>
      </header>
      <ApprovalDetail>
        {prompt && <ApprovalWarning text={prompt} />}
        <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-2 gap-y-0.5">
          {Object.entries(args).map(([field, value]) => (
            <ApprovalArgumentField
              key={field}
              field={field}
              value={value}
              isHidden={isHidden}
              isFolder={isFolder}
              isForeign={isForeign}
            />
          ))}
        </dl>
      </ApprovalDetail>
      <NumberedChoices
        label="选择是否允许"
        choices={choices}
        isFirstFilled={choices.length > 1}
        takesFocus={takesFocus}
        onChoose={(index, isByKey) => {
          const choice = choices[index];
          // The index comes from this same list, so this mainly satisfies the type of an indexed
          // access.
          if (!choice) return;
          // Comes before the answer, which may bring up the next question: that one should already
          // be drawn with the right `takesFocus`.
          onAnswer(isByKey);
          // The `generation` goes along with the `id`, so the answer names the very question that
          // was drawn.
          answerPermissionRequest(sessionId, id, generation, choice.decision);
        }}
      />
      <div className="mt-1">
        <Disclosure
          className="min-h-6 w-fit gap-1 text-xs"
          summary={
            <>
              <Shield aria-hidden className="size-3 shrink-0" />
              完全访问设置
            </>
          }
        >
          <p className="pb-1 text-xs text-pretty text-text-secondary">
            任务结束后，可在输入框下方的「访问审核」菜单中选择「允许完全访问」。本机新会话会沿用该选择，关闭后恢复审核。
          </p>
        </Disclosure>
      </div>
    </section>
  );
}
