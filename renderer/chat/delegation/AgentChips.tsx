import { dequal } from 'dequal';
import { ArrowUpRight, ChevronRight } from 'lucide-react';
import { memo, use, useState } from 'react';
import type { DelegationJob } from '../../agent/activity/delegations.ts';
import { classes } from '../../shell/classes.ts';
import { AgentAvatar } from '../../team/AgentAvatar.tsx';
import { WorkspaceContext } from '../../workspace/workspaceContext.ts';
import { describeJobs, isWorking } from './jobs.ts';
import { JobStatus } from './JobStatus.tsx';

const MOST_AVATARS = 4;
const MOST_NAMES = 3;

const line = 'flex min-w-0 items-center gap-2 px-2 text-left hover:bg-background-secondary';
const icon = 'size-3.5 shrink-0 text-text-tertiary';

function Status({ jobs }: { jobs: readonly DelegationJob[] }) {
  const isLive = jobs.some(isWorking);
  const hasFailed = !isLive && jobs.some(({ state }) => state === '已失败');
  return <JobStatus text={describeJobs(jobs)} isLive={isLive} hasFailed={hasFailed} />;
}

/** The sub-agents of a turn; each opens beside the chat. */
export const AgentChips = memo(function AgentChips({ jobs }: { jobs: readonly DelegationJob[] }) {
  const workspace = use(WorkspaceContext);
  const [isOpen, setOpen] = useState(false);
  const only = jobs.length === 1 ? jobs[0] : undefined;
  return (
    <div className="my-2 grid justify-items-start gap-1 text-sm">
      <button
        type="button"
        aria-expanded={only ? undefined : isOpen}
        className={classes(line, 'h-8 max-w-full rounded-lg border')}
        onClick={() => (only ? workspace?.openAgent(only.id) : setOpen(!isOpen))}
      >
        <span className="flex shrink-0 gap-0.5">
          {jobs.slice(0, MOST_AVATARS).map(({ request, name }) => (
            <AgentAvatar key={request} name={name} size={18} />
          ))}
        </span>
        <span className="truncate">
          {jobs.length > MOST_NAMES
            ? `${jobs.length} 个子代理`
            : jobs.map(({ name }) => name).join('、')}
        </span>
        <Status jobs={jobs} />
        {only ? (
          <ArrowUpRight aria-hidden className={icon} />
        ) : (
          <ChevronRight aria-hidden className={classes(icon, isOpen && 'rotate-90')} />
        )}
      </button>
      {isOpen && !only && (
        <ul className="w-full max-w-90">
          {jobs.map((job) => (
            <li key={job.request}>
              <button
                type="button"
                title={job.task}
                className={classes(line, 'h-7 w-full rounded-md border border-transparent')}
                onClick={() => workspace?.openAgent(job.id)}
              >
                <AgentAvatar name={job.name} size={18} />
                <span className="flex-1 truncate">{job.name}</span>
                <Status jobs={[job]} />
                <ArrowUpRight aria-hidden className={icon} />
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}, dequal);
