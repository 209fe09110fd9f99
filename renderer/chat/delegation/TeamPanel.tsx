/*
 * Shows who leads a chat's team, its tools and members, and the delegated jobs of each user
 * message with their progress. The account scope comes first, because it selects the review store;
 * the marks in that store and the parsed delegations together give the counts of each round. Rows
 * get the same review object, so a mark made through it comes back here as changed counts.
 */
import { type ReactNode, useState } from 'react';
import type { DelegationJob } from '../../agent/activity/delegations.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { useStore } from '../../lib/store.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { EmployeePortrait } from '../../team/EmployeePortrait.tsx';
import type { TeamChoice } from '../../team/expertTeams.ts';
import { useTeamScopeText } from '../../team/teamScope.ts';
import type { TeamPanelProps } from '../../workspace/delegation.ts';
import { Disclosure } from '../../shell/ui/Disclosure.tsx';
import { JobRow } from './JobRow.tsx';
import { groupJobsByTurn, isSuperseded, summarizeRound } from './jobs.ts';
import { teamReviewOf } from './teamReview.ts';
import { TeamRoster } from './TeamRoster.tsx';
import { ProgressBar } from '../../shell/ui/ProgressBar.tsx';

/**
 * The dynamic import keeps the tools' module out of this panel's own static imports; the text is
 * the placeholder handed to atFirstUse.
 */
const TeamOperations = atFirstUse(
  async () => (await import('../../team/panel/TeamOperations.tsx')).TeamOperations,
  <output className="text-text-secondary">正在加载团队工具…</output>,
);

/**
 * Works without a team too, with a general icon and title. An empty team name falls through to the
 * lead's department, which is why the title uses || and not ??.
 */
function TeamHeader({ team }: { team: TeamChoice | undefined }) {
  return (
    <header className="flex items-center gap-3">
      {team ? (
        <EmployeePortrait role={team.lead.role} employeeId={team.lead.id} size={50} />
      ) : (
        <span className="grid size-[50px] shrink-0 place-items-center rounded-[21%] bg-background-tertiary text-text-secondary">
          <kindIcons.team aria-hidden className="size-6" strokeWidth={1.75} />
        </span>
      )}
      <div className="min-w-0">
        <h2 className="truncate text-md font-semibold">
          {team?.name || team?.lead.department || '团队协作'}
        </h2>
        <p className="truncate text-text-secondary">
          {team ? `${team.lead.name} · ${team.members.length} 位可用成员` : '本次对话的分工和交付'}
        </p>
      </div>
    </header>
  );
}

interface RoundProps {
  /**
   * Rounds are numbered from 1. A turn of 0 gets the heading '任务记录' in place of a number.
   */
  turn: number;
  jobs: readonly DelegationJob[];
  /**
   * A part of jobs.length, which is the maximum of the progress bar: 2 of 3 jobs done fills two
   * thirds.
   */
  done: number;
  counts: string;
  /**
   * Sets only how the disclosure starts, so older rounds begin folded.
   */
  isNewest: boolean;
  children: ReactNode;
}

/** The jobs of one message of the user. */
function Round({ turn, jobs, done, counts, isNewest, children }: RoundProps) {
  return (
    <section className="overflow-hidden rounded-lg border bg-background-primary">
      <Disclosure
        defaultOpen={isNewest}
        className="gap-3 px-3 py-2.5 -outline-offset-2"
        summary={
          <span className="grid min-w-0 flex-1 gap-0.5 tabular-nums">
            <b className="text-text-primary">
              {turn > 0 ? `第 ${turn} 轮` : '任务记录'} · {jobs.length} 项分工
            </b>
            <span className="text-xs">{counts}</span>
            <ProgressBar
              aria-label="已完成分工"
              value={done}
              max={jobs.length}
              className="mt-1.5"
            />
          </span>
        }
      >
        <ul>{children}</ul>
      </Disclosure>
    </section>
  );
}

function TeamOfScope({
  team,
  sessionId,
  delegations,
  open,
  quote,
  scope,
}: TeamPanelProps & { scope: string }) {
  const { attempts, latest } = delegations;
  // This may run on each render, since the same scope and session give back the same object from a
  // shared map. A store created here instead would lose the marks that could not be written to
  // disk.
  const review = teamReviewOf(scope, sessionId);
  const { marks, warning } = useStore(review.state);
  // Holds the request id of the open row, or '' for none. One value serves all rounds, so opening
  // a row closes the one open before, even in another round.
  const [openRow, setOpenRow] = useState('');
  // The newest round comes first, which the index === 0 test below relies on. While there are no
  // rounds, the roster starts open and a hint on how to begin takes the place of the progress.
  const rounds = groupJobsByTurn(attempts);
  return (
    <section
      aria-label="团队协作"
      className="grid min-h-0 flex-1 auto-rows-max grid-cols-1 gap-3 overflow-y-auto p-4 text-sm"
    >
      <TeamHeader team={team} />
      <TeamOperations sessionId={sessionId} teamId={team?.teamId ?? ''} quote={quote} />
      {team && <TeamRoster members={team.members} defaultOpen={rounds.length === 0} />}
      {warning && <output className="text-text-warning">{warning}</output>}
      {rounds.length === 0 && (
        <div className="rounded-lg border bg-background-primary p-3">
          <h3 className="font-semibold">任务进度</h3>
          <p className="mt-0.5 text-text-secondary">
            在对话里告诉{team?.lead.name ?? '团队'}你的目标，分工后可在这里查看进度和成果。
          </p>
        </div>
      )}
      {rounds.map(([turn, jobs], index) => (
        <Round
          key={turn}
          turn={turn}
          jobs={jobs}
          isNewest={index === 0}
          {...summarizeRound(jobs, latest, marks)}
        >
          {jobs.map((job) => (
            <JobRow
              key={job.request}
              job={job}
              superseded={isSuperseded(job, latest)}
              isOpen={openRow === job.request}
              setOpen={setOpenRow}
              openAgent={open}
              sessionId={sessionId}
              review={review}
            />
          ))}
        </Round>
      ))}
    </section>
  );
}

/** Who works on a chat's tasks, and how far they are. Another account starts afresh. */
export function TeamPanel(props: TeamPanelProps) {
  const scope = useTeamScopeText();
  // A changed key makes React discard the old component with its open row and unfolded sections,
  // so nothing of one account's view carries over to the next.
  return <TeamOfScope key={scope} scope={scope} {...props} />;
}
