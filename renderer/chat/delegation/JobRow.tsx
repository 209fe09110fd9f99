import { dequal } from 'dequal';
import { ArrowUpRight, ChevronRight } from 'lucide-react';
import { memo } from 'react';
import type { DelegationJob } from '../../agent/activity/delegations.ts';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { AgentAvatar } from '../../team/AgentAvatar.tsx';
import { MarkdownContent } from '../markdown/MarkdownContent.tsx';
import { JobFeedback } from './JobFeedback.tsx';
import { JobError, JobFiles } from './JobResult.tsx';
import { briefTask, isWorking, shownState } from './jobs.ts';
import { JobStatus } from './JobStatus.tsx';
import type { TeamReview } from './teamReview.ts';

const hints: Readonly<Record<string, string>> = {
  待授权: '请在主对话中确认调用权限。',
  待同步: '尚未收到确切执行结果，请核实后再操作。',
};

interface JobRowProps {
  job: DelegationJob;
  superseded: boolean;
  isOpen: boolean;
  /** Gets the request of the row that is open now, or nothing. */
  setOpen: (request: string) => void;
  openAgent: (id: string) => void;
  sessionId: string;
  review: TeamReview;
}

function JobDetails({
  job,
  superseded,
  openAgent,
  sessionId,
  review,
  hint,
}: JobRowProps & { hint: string | undefined }) {
  return (
    <div className="grid grid-cols-1 gap-2.5 px-3 pb-3">
      <p className="max-h-40 overflow-y-auto wrap-anywhere whitespace-pre-wrap text-text-secondary">
        {briefTask(job)}
      </p>
      <JobError error={job.error} />
      {job.summary && (
        <div>
          <h4 className="mb-1 text-xs font-semibold text-text-secondary">成果摘要</h4>
          <MarkdownContent content={job.summary} className="text-sm" />
          <JobFiles summary={job.summary} />
        </div>
      )}
      {hint && <p className="text-text-warning">{hint}</p>}
      {job.id && (
        <Button
          size="xs"
          variant="outline"
          className="justify-self-start"
          onClick={() => openAgent(job.id)}
        >
          {superseded ? '查看后续版本和工作记录' : '查看工作记录和成果'}
          <ArrowUpRight aria-hidden />
        </Button>
      )}
      {!superseded && <JobFeedback job={job} sessionId={sessionId} review={review} />}
    </div>
  );
}

export const JobRow = memo(function JobRow(props: JobRowProps) {
  const { job, superseded, isOpen, setOpen, review } = props;
  const mark = useStore(review.state, ({ marks }) => marks[job.request]);
  const state = shownState(job, superseded, mark);
  return (
    <li className="border-t [contain-intrinsic-size:auto_52px] [content-visibility:auto] [&_.ov-pulse]:animate-none">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex h-13 w-full items-center gap-2.5 px-3 text-left -outline-offset-2 hover:bg-background-secondary"
        onClick={() => setOpen(isOpen ? '' : job.request)}
      >
        <AgentAvatar name={job.name} size={32} />
        <span className="grid min-w-0 flex-1">
          <b className="truncate">{job.name}</b>
          {!isOpen && (
            <span className="truncate text-xs text-text-secondary">{briefTask(job)}</span>
          )}
        </span>
        <JobStatus text={state} isLive={isWorking(job)} hasFailed={state === '已失败'} />
        <ChevronRight
          aria-hidden
          className={classes('size-3.5 shrink-0 text-text-tertiary', isOpen && 'rotate-90')}
        />
      </button>
      {isOpen && <JobDetails {...props} hint={hints[state]} />}
    </li>
  );
}, dequal);
