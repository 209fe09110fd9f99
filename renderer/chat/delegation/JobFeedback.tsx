import { Check } from 'lucide-react';
import { useState } from 'react';
import type { DelegationJob } from '../../agent/activity/delegations.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { LongestText, Textarea } from '../../shell/ui/Input.tsx';
import { requestJobRetry } from './jobs.ts';
import type { TeamReview } from './teamReview.ts';

const RETRY = '请仅重试该岗位失败的步骤。';
const CHANGE = '请继续该岗位任务，保留原版本，完成修改并列出受影响的下游成果。修改意见：';

interface JobFeedbackProps {
  job: DelegationJob;
  sessionId: string;
  review: TeamReview;
}

const takeFocus = (field: HTMLElement | null) => field?.focus();

const LONGEST_WISH = 1_500;

function ResultReview({ job, sessionId, review }: JobFeedbackProps) {
  const isReviewed = useStore(review.state, ({ marks }) => marks[job.request] === '已审阅');
  const [isChanging, setChanging] = useState(false);
  const [wish, setWish] = useState('');

  function markReviewed() {
    review.mark(job.request, '已审阅');
    setChanging(false);
  }
  function draftChange() {
    requestJobRetry(sessionId, job, CHANGE + wish.trim());
    review.mark(job.request, '拟返工');
    setChanging(false);
  }

  return (
    <div className="grid gap-2">
      <div className="flex flex-wrap items-center gap-2">
        <span className="mr-auto text-xs text-text-tertiary">本机审阅 · 不授权发布</span>
        <Button size="xs" variant="outline" aria-pressed={isReviewed} onClick={markReviewed}>
          {isReviewed && <Check aria-hidden />}
          {isReviewed ? '已审阅' : '标为已审阅'}
        </Button>
        <Button
          size="xs"
          variant="outline"
          aria-expanded={isChanging}
          onClick={() => setChanging(!isChanging)}
        >
          要求修改
        </Button>
      </div>
      {isChanging && (
        <>
          <Textarea
            ref={takeFocus}
            aria-label="修改意见"
            placeholder="说明要修改的段落、镜号或文件"
            className="max-h-40 text-sm"
            value={wish}
            onChange={({ target }) => setWish(target.value)}
          />
          <LongestText text={wish} limit={LONGEST_WISH} />
          <Button
            size="xs"
            className="justify-self-end"
            disabled={!wish.trim() || wish.length > LONGEST_WISH}
            onClick={draftChange}
          >
            填入对话框
          </Button>
        </>
      )}
    </div>
  );
}

/** What the user can do about a job that has ended. Nothing is sent from here. */
export function JobFeedback(props: JobFeedbackProps) {
  const { job, sessionId } = props;
  if (job.state === '已完成') return <ResultReview {...props} />;
  return (
    job.state === '已失败' && (
      <Button
        size="xs"
        variant="outline"
        title="填入对话框，确认后再发送"
        className="justify-self-end"
        onClick={() => requestJobRetry(sessionId, job, RETRY)}
      >
        拟定重试
      </Button>
    )
  );
}
