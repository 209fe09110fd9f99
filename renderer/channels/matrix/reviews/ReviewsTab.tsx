/*
 * Lists the publish requests of the workspace and offers the decisions that fit their state. An
 * open card draws the payload, and below it the approve and reject buttons for a pending request
 * or the buttons that record an outcome for an unknown one. Both sets of buttons go through
 * useDecide, which asks for confirmation, sends the operation and then refreshes the workspace.
 * The cards hold no copy of a request's state: they draw what info.reviews contains.
 */
import { Copy } from 'lucide-react';
import { useState } from 'react';
import {
  type MatrixPublishRequest,
  matrixReviewStateLabels,
  type MatrixReviewState,
} from '../../../../shared/matrix.ts';
import { showConfirmDialog } from '../../../shell/dialogs/messageBox.ts';
import { Badge } from '../../../shell/ui/Badge.tsx';
import { Button } from '../../../shell/ui/Button.tsx';
import { copyAction } from '../copyAction.ts';
import { formatMatrixTime } from '../matrixRecords.ts';
import { matrixRequest } from '../matrixRequest.ts';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';
import { PayloadView } from './PayloadView.tsx';

/**
 * The satisfies clause makes a missing review state a type error, while "as const" keeps the
 * literal tone names. A state outside this table falls back to the neutral tone in the card, with
 * its raw name as the label.
 */
const tones = {
  pending: 'info',
  rejected: 'neutral',
  submitting: 'info',
  submitted: 'success',
  failed: 'danger',
  unknown: 'danger',
} as const satisfies Record<MatrixReviewState, string>;

/** The requests to publish, on which the space's owner decides. */
export function ReviewsTab() {
  const { info } = useMatrixWorkspace();
  // One id for the whole list, so opening a card closes the one before it. As an id and not a
  // request object, it still matches after a refresh has brought new objects.
  const [openId, setOpenId] = useState<string>();
  return (
    <div className="grid grid-cols-1 gap-3 text-sm">
      <p className="text-xs text-pretty text-text-tertiary tabular-nums">
        已占用 {info.used} / {info.limit} 个授权名额。同一授权本期重复发布不重复占用。续费排队生效。
      </p>
      {info.reviews.length === 0 && (
        <p className="py-4 text-center text-text-tertiary">还没有提交审核的内容</p>
      )}
      <ul className="grid grid-cols-1 gap-2">
        {info.reviews.map((request) => (
          <ReviewCard
            key={request.id}
            request={request}
            isOpen={openId === request.id}
            onToggle={() => setOpenId(openId === request.id ? undefined : request.id)}
          />
        ))}
      </ul>
    </div>
  );
}

interface ReviewCardProps {
  request: MatrixPublishRequest;
  isOpen: boolean;
  onToggle: () => void;
}

/**
 * Cards out of sight are not laid out. Until a card has been drawn once it counts as 68 pixels
 * high, which keeps the scroll bar roughly right.
 */
function ReviewCard({ request, isOpen, onToggle }: ReviewCardProps) {
  // A request without task ids gets an empty list, so the length check below needs no further
  // guard.
  const { state, title, actor, createdAt, taskIds = [] } = request;
  return (
    <li className="grid grid-cols-1 gap-1.5 rounded-lg border px-3 py-2.5 [contain-intrinsic-size:auto_68px] [content-visibility:auto]">
      <div className="flex items-start gap-2">
        <h4 className="min-w-0 flex-1 wrap-anywhere">{title}</h4>
        <Badge tone={tones[state] ?? 'neutral'}>{matrixReviewStateLabels[state] ?? state}</Badge>
      </div>
      <div className="flex items-center gap-2 text-xs text-text-tertiary">
        <span className="min-w-0 flex-1 truncate tabular-nums">
          {actor} · {formatMatrixTime(createdAt)}
        </span>
        <Button
          size="xs"
          variant="outline"
          aria-expanded={isOpen}
          aria-label={`${isOpen ? '收起' : '查看内容'}：${title}`}
          onClick={onToggle}
        >
          {isOpen ? '收起' : '查看内容'}
        </Button>
      </div>
      {taskIds.length > 0 && <TaskIds ids={taskIds} />}
      {isOpen && (
        <div className="grid grid-cols-1 gap-2 border-t pt-1">
          <PayloadView payload={request.payload} />
          {state === 'pending' && <Decision request={request} />}
          {state === 'unknown' && <Outcome request={request} />}
        </div>
      )}
    </li>
  );
}

/**
 * The text on screen is cut after three lines, but the button copies all ids, and one per line
 * instead of joined by "、".
 */
function TaskIds({ ids }: { ids: readonly string[] }) {
  const { perform, busy } = useMatrixWorkspace();
  return (
    <div className="flex items-start gap-2 text-xs text-text-secondary">
      <span className="line-clamp-3 min-w-0 flex-1 py-0.5 wrap-anywhere tabular-nums select-text">
        任务 ID {ids.join('、')}
      </span>
      <Button
        size="xs"
        variant="ghost"
        aria-label="复制任务 ID"
        disabled={busy}
        onClick={() => void perform(copyAction(ids.join('\n')), '已复制任务 ID')}
      >
        <Copy aria-hidden />
        复制
      </Button>
    </div>
  );
}

interface Question {
  title: string;
  message?: string;
  confirmLabel: string;
}

/** Asks first, and afterwards shows what the cloud has made of it, also when the answer was lost. */
function useDecide({ id }: MatrixPublishRequest) {
  // The scope sent along is the one from the render in which the button was pressed, even if the
  // workspace changes while the dialog is open.
  const { account, info, perform, refresh } = useMatrixWorkspace();
  return async (
    op: 'approve' | 'reject' | 'resolve',
    question: Question,
    params: object = {},
  ): Promise<void> => {
    // Nothing is sent and nothing refreshed when the question is declined.
    if (!(await showConfirmDialog({ ...question, tone: 'warning' }))) return;
    // Only "resolve" passes params, which add the submitted flag to the scope and id. Approval has
    // a text of its own, because receipt by the channel is not yet the final state of the post.
    await perform(
      () => matrixRequest(account, op, { scope: info.scope, id, ...params }),
      op === 'approve' ? '渠道已接收，请在发布日历核对最终状态。' : '已处理',
    );
    // Not awaited: whoever called the decision does not wait for the reload.
    void refresh();
  };
}

/**
 * Draws nothing for members who may not manage the space. With a boundCount of 0 approval is
 * disabled, while rejecting stays possible.
 */
function Decision({ request }: { request: MatrixPublishRequest }) {
  const { info, busy } = useMatrixWorkspace();
  const decide = useDecide(request);
  if (!info.canManage) return null;
  return (
    <div className="flex flex-wrap justify-end gap-2">
      <Button
        size="sm"
        variant="outline"
        disabled={busy}
        onClick={() =>
          void decide('reject', { title: '驳回本次发布申请？', confirmLabel: '驳回申请' })
        }
      >
        驳回
      </Button>
      <Button
        size="sm"
        disabled={busy || info.boundCount === 0}
        onClick={() =>
          void decide('approve', {
            title: '提交至 TikTok？',
            message: '审核通过后按排期执行，首次使用的授权会占用本期名额。',
            confirmLabel: '批准并交付',
          })
        }
      >
        批准并交付渠道
      </Button>
    </div>
  );
}

/** The hand-over broke off: somebody must look whether the channel has it. */
function Outcome({ request }: { request: MatrixPublishRequest }) {
  // Anyone who sees the card can go to the calendar and look. Only recording the outcome needs the
  // right to manage.
  const { info, busy, go } = useMatrixWorkspace();
  const decide = useDecide(request);
  // The question and the value sent come from the same flag, so they cannot contradict each other:
  // note(false) asks about "未提交" and sends submitted: false.
  const note = (submitted: boolean) => {
    const question = {
      title: `登记为${submitted ? '已提交' : '未提交'}？`,
      message: '请先核对渠道的实际记录。此操作只更新登记状态，不会重新发送。',
      confirmLabel: '确认登记',
    };
    return decide('resolve', question, { submitted });
  };
  return (
    <div className="grid grid-cols-1 gap-2">
      <p>结果未知，核对前请勿重复提交。</p>
      <div className="flex flex-wrap gap-2">
        <Button size="sm" variant="outline" onClick={() => go('calendar')}>
          查看发布日历
        </Button>
        {info.canManage && (
          <>
            <Button size="sm" variant="outline" disabled={busy} onClick={() => void note(true)}>
              确认已提交
            </Button>
            <Button size="sm" variant="outline" disabled={busy} onClick={() => void note(false)}>
              确认未提交
            </Button>
          </>
        )}
      </div>
    </div>
  );
}
