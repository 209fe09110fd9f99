/** Pictures and videos of the connected Sorvel site, paid in its own points. */
import type { JsonObject } from '../../../shared/jsonObject.ts';
import { SorvelError } from '../sorvel/contracts.ts';
import { requireRecord } from '../sorvel/jsonRpc.ts';
import { type SorvelMediaApi, withSorvelMediaApi } from '../sorvel/mediaApi.ts';
import { hasUnseenInLines } from '../sorvel/texts.ts';
import { type GeneratedMedia, LONGEST_PROMPT, type MediaGenerationResult } from './contracts.ts';
import { buildSorvelMediaOptions, isNumericId, listSorvelMediaModels } from './sorvelModels.ts';
import { isSorvelTaskId, parseSorvelToolResult, readSorvelTaskResult } from './sorvelResults.ts';

type Kind = 'image' | 'video';

/**
 * The project comes from the api's answer and not from the request. Passing on the task's number
 * lets the reader refuse data that belong to another task.
 */
async function readStatus(api: SorvelMediaApi, kind: Kind, taskId: unknown) {
  if (!isSorvelTaskId(taskId)) throw new SorvelError('任务编号无效。');
  const { projectId, data } = await api.task(kind, taskId);
  return readSorvelTaskResult(kind, projectId, requireRecord(data), taskId);
}

async function order(
  api: SorvelMediaApi,
  kind: Kind,
  request: JsonObject,
): Promise<GeneratedMedia> {
  // Checks that need no request come first, then the model list is fetched anew, so a model that
  // is no longer listed is refused before anything is ordered.
  const { model, projectId, prompt } = request;
  if (!isNumericId(model) || !isNumericId(projectId)) {
    throw new SorvelError('请选择有效的Sorvel项目和模型。');
  }
  const isSound =
    typeof prompt === 'string' && prompt.length <= LONGEST_PROMPT && !hasUnseenInLines(prompt);
  if (!isSound || !prompt.trim()) throw new SorvelError('请填写不超过 4000 字的有效生成说明。');
  const models = listSorvelMediaModels(await api.models());
  // Kind and id must both match, since a picture model and a video model may share a number.
  const chosen = models.find((one) => one.kind === kind && one.id === model);
  if (!chosen) throw new SorvelError('当前账号没有可用的所选模型。');
  // The options are worked out before `generate` is called, so a choice that the model lacks ends
  // the order here. `isNumericId` has made sure that both numbers convert without loss.
  const answer = await api.generate(kind, {
    config_id: Number(model),
    drama_id: Number(projectId),
    prompt: prompt.trim(),
    ...buildSorvelMediaOptions(request, chosen),
  });
  const result = readSorvelTaskResult(kind, projectId, parseSorvelToolResult(answer));
  // An answer without a task number leaves nothing to follow. The task is stored before the result
  // is returned, so that its status can be asked for from then on.
  if (result.taskId) await api.remember({ kind, projectId, taskId: result.taskId });
  return result;
}

/** Lists models, orders a picture or video, or tells how an order stands. */
export async function runSorvelMedia(
  owner: string,
  operation: string,
  request: JsonObject,
  isActive: () => boolean,
): Promise<MediaGenerationResult> {
  try {
    // The `await` is needed: without it a rejection would leave the function past the `catch`
    // below.
    return await withSorvelMediaApi<MediaGenerationResult>(owner, isActive, async (api) => {
      if (operation === 'catalog') {
        const models = listSorvelMediaModels(await api.models());
        return { models: models.map(({ kind, id, label }) => ({ kind, id, label })) };
      }
      const { kind } = request;
      if (kind !== 'image' && kind !== 'video') throw new SorvelError('请选择图片或视频。');
      return operation === 'status'
        ? readStatus(api, kind, request['taskId'])
        : order(api, kind, request);
    });
  } catch (error) {
    // Own errors keep their words. Any other may have struck after the order went out, so the user
    // is told to look at the task records before trying again.
    if (error instanceof SorvelError) throw error;
    throw new SorvelError('Sorvel请求异常，请核对任务记录，避免重复提交。');
  }
}
