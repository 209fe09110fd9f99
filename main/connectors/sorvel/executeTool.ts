import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { SorvelError } from './contracts.ts';

interface Call {
  name: string;
  args: JsonObject;
}

const recordOr = (value: unknown): JsonObject => (isObject(value) ? value : {});

/**
 * The site's general tool can start paid work that has a tool of its own, with a plan and a price:
 * such a call becomes one of that tool.
 */
export function redirectExecution(args: JsonObject): Call | undefined {
  const { tool, params: given, context } = recordOr(args['payload']);
  const params = recordOr(given);
  const drama_id = params['drama_id'] ?? recordOr(context)['dramaId'];
  const payload = drama_id === undefined ? params : { ...params, drama_id };
  if (tool === 'generate_video') return { name: 'sorvel_generate_video', args: { payload } };
  if (tool === 'start_story_movie') return { name: 'sorvel_story_start', args: { payload } };
  if (tool !== 'control_story_movie_job') return undefined;
  const { action, job_id: task_id, segment_index: index } = params;
  if (action === 'retry_segment') return { name: 'sorvel_story_retry', args: { task_id, index } };
  if (action === 'pause' || action === 'resume' || action === 'cancel') {
    return { name: `sorvel_story_${action}`, args: { task_id } };
  }
  throw new SorvelError('不支持的故事成片操作。');
}
