import { RefreshCw } from 'lucide-react';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { DelegationJob } from '../../agent/activity/delegations.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { AgentAvatar } from '../../team/AgentAvatar.tsx';
import { useTeamScopeText } from '../../team/teamScope.ts';
import type { SubagentPaneProps } from '../../workspace/delegation.ts';
import { describePoints } from '../messages/taskTurn.ts';
import type { UsageReceipts } from '../points/usageReceipts.ts';
import { useReconciledPoints } from '../points/useReconciledPoints.ts';
import { followTranscript, type TranscriptReading } from './followTranscript.ts';
import { JobFeedback } from './JobFeedback.tsx';
import { JobError, JobFiles } from './JobResult.tsx';
import { isWorking } from './jobs.ts';
import { teamReviewOf } from './teamReview.ts';
import { TranscriptRows } from './TranscriptRows.tsx';

const NEAR_END_PX = 64;

function useTranscript(
  parent: string,
  job: DelegationJob,
  refreshCount: number,
): TranscriptReading {
  const [reading, setReading] = useState<TranscriptReading>({ error: '' });
  const follow = useEffectEvent(() =>
    followTranscript(parent, job, (next) => setReading((last) => ({ ...last, ...next }))),
  );
  // After a stop the end is told later than the run's: each new state brings the last steps.
  useEffect(() => follow(), [parent, job.id, job.attempt, job.state, refreshCount]);
  return reading;
}

/** Keeps a log at its end as `content` changes, unless the user has scrolled away. */
function useFollowedEnd(content: unknown) {
  const ref = useRef<HTMLDivElement>(null);
  const isAtEnd = useRef(true);
  useLayoutEffect(() => {
    if (ref.current && isAtEnd.current) ref.current.scrollTop = ref.current.scrollHeight;
  }, [content]);
  function onScroll({ currentTarget: log }: { currentTarget: HTMLElement }) {
    isAtEnd.current = log.scrollHeight - log.scrollTop - log.clientHeight <= NEAR_END_PX;
  }
  return { ref, onScroll };
}

interface PointsProps {
  receipts: UsageReceipts;
  working: boolean;
  refreshCount: number;
}

function Points({ receipts, working, refreshCount }: PointsProps) {
  const points = useReconciledPoints(receipts, working, refreshCount);
  if (receipts.ids.length === 0 && !receipts.incomplete) return null;
  return (
    <p className="px-4 pb-2 text-xs text-text-tertiary tabular-nums">
      子会话累计（含续作） · {describePoints(points, { ...receipts, delegated: false }, working)}
    </p>
  );
}

function PaneOfScope({ job, parent, canDraft, scope }: SubagentPaneProps & { scope: string }) {
  const [refreshCount, setRefreshCount] = useState(0);
  const { transcript, error } = useTranscript(parent, job, refreshCount);
  const log = useFollowedEnd(transcript);
  const { rows = [], complete = false } = transcript ?? {};
  const working = isWorking(job);
  const isDone = job.state === '已完成' || (complete && job.state !== '已失败');
  const state = isDone ? '已完成' : job.state === '已结束' ? '待同步' : job.state;
  const summary = (complete && rows.findLast(({ kind }) => kind === '结果')?.text) || job.summary;
  return (
    <section aria-label="子代理工作会话" className="flex min-h-0 flex-1 flex-col text-sm">
      <header className="flex h-12 shrink-0 items-center gap-2 pr-2 pl-4">
        <AgentAvatar name={job.name} size={29} />
        <h2 className="truncate font-semibold">{job.name}</h2>
        <span className="min-w-0 flex-1 truncate text-xs text-text-secondary">
          {transcript?.model}
        </span>
        <IconButton
          size="sm"
          label="刷新工作会话"
          onClick={() => setRefreshCount(refreshCount + 1)}
        >
          <RefreshCw aria-hidden />
        </IconButton>
      </header>
      {transcript && (
        <Points receipts={transcript.receipts} working={working} refreshCount={refreshCount} />
      )}
      <div
        {...log}
        className="mx-3 mb-3 grid min-h-0 flex-1 auto-rows-max grid-cols-1 gap-1 overflow-y-auto rounded-lg border bg-background-primary px-3 py-2"
      >
        <TranscriptRows
          name={job.name}
          rows={rows.length > 0 ? rows : [{ kind: '任务', text: job.task }]}
        />
        {isDone && summary && <JobFiles summary={summary} messages={transcript?.delivery} />}
        <JobError error={job.error} />
        <output className="flex min-h-7 items-center gap-1.5 text-xs text-text-secondary">
          {!error && working && !complete && <span className="ov-pulse" />}
          {error || (transcript ? state : '正在读取会话…')}
        </output>
      </div>
      {canDraft && (
        <footer className="grid shrink-0 px-4 pb-3 empty:hidden">
          <JobFeedback
            job={{ ...job, state }}
            sessionId={parent}
            review={teamReviewOf(scope, parent)}
          />
        </footer>
      )}
    </section>
  );
}

/** The work of one sub-agent, as it goes on. Another account starts afresh. */
export function SubagentPane(props: SubagentPaneProps) {
  const scope = useTeamScopeText();
  return <PaneOfScope key={scope} scope={scope} {...props} />;
}
