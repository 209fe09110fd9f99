/*
 * Holds the rules for grouping, counting and naming the states of delegated jobs, and the way to
 * ask for a retry. The functions work on parsed delegations and keep no state; only the retry has
 * an effect, an app event.
 */
import type { DelegationJob, DelegationParse } from '../../agent/activity/delegations.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import type { ReviewMark, ReviewMarks } from './teamReview.ts';

const countIn = (jobs: readonly DelegationJob[], wanted: DelegationJob['state']) =>
  jobs.filter(({ state }) => state === wanted).length;

export const isWorking = ({ state }: DelegationJob): boolean => state === '工作中';

/**
 * Work in progress outranks failure: of three jobs with one working and one failed, the answer is
 * '1 个工作中'. A lone job gives its own state, and an empty list counts as '已完成', since 0 equals 0.
 */
export function describeJobs(jobs: readonly DelegationJob[]): string {
  const [first, second] = jobs;
  if (first && !second) return first.state;
  const working = countIn(jobs, '工作中');
  const failed = countIn(jobs, '已失败');
  if (working > 0) return `${working} 个工作中`;
  if (failed > 0) return `${failed} 个失败`;
  return countIn(jobs, '已完成') === jobs.length ? '已完成' : '已结束';
}

/** The newest turn comes first. */
export function groupJobsByTurn(
  attempts: DelegationParse['attempts'],
): [number, DelegationJob[]][] {
  // Groups stand in the order in which their turns first appear, so reversing puts the latest
  // first: turns 1, 1, 2 give 2, then 1. Jobs within a turn keep their order.
  return [...Map.groupBy(attempts.values(), ({ turn }) => turn)].reverse();
}

/** The job's sub-agent was given another task afterwards. */
export const isSuperseded = (job: DelegationJob, latest: DelegationParse['latest']): boolean =>
  job.id !== '' && latest.get(job.id) !== job;

export function summarizeRound(
  jobs: readonly DelegationJob[],
  latest: DelegationParse['latest'],
  marks: ReviewMarks,
): { done: number; counts: string } {
  // A sub-agent with several jobs counts once, and jobs that have no session id yet are left out.
  const people = new Set(jobs.map(({ id }) => id).filter(Boolean)).size;
  const done = countIn(jobs, '已完成');
  const failed = countIn(jobs, '已失败');
  // Superseded jobs still count as done but need no review: two finished jobs of one sub-agent
  // give '完成 2' and '待审阅 1'.
  const unmarked = jobs.filter((job) => !isSuperseded(job, latest) && !marks[job.request]);
  const toReview = countIn(unmarked, '已完成');
  const counts = [
    `参与 ${people} 人`,
    `完成 ${done}`,
    toReview > 0 && `待审阅 ${toReview}`,
    failed > 0 && `失败 ${failed}`,
  ];
  return { done, counts: counts.filter(Boolean).join(' · ') };
}

export function shownState(
  { state }: DelegationJob,
  superseded: boolean,
  mark: ReviewMark | undefined,
) {
  // A mark wins over the superseded label and matters only for completed jobs.
  if (state === '已完成') return mark ?? (superseded ? '历史版本' : '待审阅');
  return state === '已结束' ? '待同步' : state;
}

/** The task without the name that it begins with. */
export const briefTask = ({ task }: DelegationJob): string => task.replace(/^【[^】]*】\s*/, '');

/** Puts a request about the job into the chat's text box; the user sends it. */
export function requestJobRetry(sessionId: string, job: DelegationJob, request: string): void {
  // Before a session id is known, the full task text has to identify the job.
  const reference = job.id ? `子代理会话 ${job.id}。` : `原分工：${job.task}`;
  const caution = '先核实执行记录，不重复已成功的操作。对外发送、发布或新增费用需先确认。';
  const text = `【${job.name}】${request} ${reference} ${caution}`;
  sendAppEvent(appEvents.TEAM_RETRY, { sessionId, text });
}
