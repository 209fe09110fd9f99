/*
 * Plans the making again of a story job's video segments. The job is read from the service, the
 * segments concerned settle on one model, and the video chooser then offers the user that model
 * alone. The plan reads the job again on verification and compares digests of its model, settings
 * and duration, so a change in these since the choice stops the call.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { type Planning, SorvelError, type SorvelPlan } from './contracts.ts';
import { sorvelDigest } from './digest.ts';
import { requireRecord } from './jsonRpc.ts';
import { chooseSorvelVideoModel } from './videoModels.ts';

interface JobPlan {
  modelId: number;
  body: JsonObject;
}

/** What the job would make again, and with which model. */
async function readJob(name: string, args: JsonObject, { query }: Planning): Promise<JobPlan> {
  const job = requireRecord(await query('sorvel_story_job', { task_id: args['task_id'] }));
  const segments = Array.isArray(job['segments']) ? job['segments'].filter(isObject) : [];
  // A single retry takes the segment with the given index whatever its status; any other name
  // takes those not yet completed.
  const wanted = segments.filter(({ index, status }) =>
    name === 'sorvel_story_retry' ? index === args['index'] : status !== 'completed',
  );
  if (wanted.length === 0) throw new SorvelError('找不到可重试的视频片段。');
  // A segment's own model goes before the job's. Own ids 7 and null under a job model of 7 give
  // one model; 7 and 9 are refused.
  const models = wanted.map(({ video_model_config_id: own }) =>
    Number(own ?? job['current_model_config_id']),
  );
  const [modelId = 0] = models;
  if (new Set(models).size > 1 || !Number.isSafeInteger(modelId) || modelId < 1) {
    throw new SorvelError('请按视频模型分别重试。');
  }
  const config = isObject(job['config']) ? job['config'] : {};
  return { modelId, body: { ...config, target_duration: job['total_duration'] } };
}

/** The user confirms the model that the job has; the call stays as it was. */
export async function planStoryRetry(
  name: string,
  args: JsonObject,
  planning: Planning,
): Promise<SorvelPlan> {
  const job = await readJob(name, args, planning);
  const { detail, verify } = await chooseSorvelVideoModel(job.body, true, planning, job.modelId);
  return {
    detail,
    async verify() {
      const now = await readJob(name, args, planning);
      if (sorvelDigest(now) !== sorvelDigest(job)) throw new SorvelError('视频任务已变化。');
      await verify();
    },
  };
}
