/*
 * Offers the local models to clients as a table of named methods. Each method that takes
 * parameters parses them with a zod schema first, so a malformed request fails before it touches a
 * download or a model. The work itself is passed to `LocalModels`, its downloads or the hub
 * functions, and the results are reshaped into the fields the client expects. No state is kept
 * here.
 */
import { z } from 'zod';
import {
  defaultLocalModelSettings,
  type LocalModelSettings,
} from '../../../shared/localModelSettings.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import type { MethodTable } from '../../contracts.ts';
import type { DownloadState } from '../../engines/downloads/downloads.ts';
import { listHubFiles, searchHub } from '../../engines/hub.ts';
import type { LocalModels } from './localModels.ts';
import { availableMemory, quantizationOf, recommend, variantsOf } from './variants.ts';

const ofModel = z.object({ modelId: z.string().min(1) });
const request = z.object({ spec: z.string(), variantId: z.string().nullish() });
const search = z.object({ query: z.string(), limit: z.int().min(1).max(100).nullish() });

/**
 * Checks just the two nested records; the other fields pass through as they came, without a check
 * of their own.
 */
const settingsRecord = z.custom<LocalModelSettings>(
  (value) => isObject(value) && isObject(value['sampling']) && isObject(value['chatTemplate']),
  'These are no settings of a model.',
);

/**
 * A failed and a cancelled download look the same in the list. The progress method passes on the
 * exact status.
 */
const fileStates = {
  downloading: 'Downloading',
  completed: 'Downloaded',
  failed: 'NotDownloaded',
  cancelled: 'NotDownloaded',
} as const;

/**
 * 50 of 200 bytes give 25. While the total is still 0 the answer is 0, where a division would give
 * `NaN`.
 */
const percentOf = ({ bytesDownloaded, totalBytes }: DownloadState) =>
  totalBytes > 0 ? (bytesDownloaded / totalBytes) * 100 : 0;

export function localModelMethods(models: LocalModels): MethodTable {
  const { downloads } = models;
  return {
    async 'local-inference/models/list'() {
      // Unfinished and failed downloads are listed too, not just the models that are ready.
      const all = await downloads.list();
      const listed = all.map(async ({ id, files, state }) => ({
        id,
        repoId: id.split(':')[0],
        filename: files[0]?.name ?? '',
        quantization: quantizationOf(files[0]?.name ?? ''),
        sizeBytes: state.totalBytes,
        status: {
          state: fileStates[state.status],
          progressPercent: percentOf(state),
          bytesDownloaded: state.bytesDownloaded,
          totalBytes: state.totalBytes,
          speedBps: state.speedBps,
        },
        recommended: false,
        isLoaded: models.isLoaded(id),
        settings: await models.settings(id).catch(() => defaultLocalModelSettings),
        visionCapable: false,
      }));
      return { models: await Promise.all(listed) };
    },
    async 'local-inference/models/download'(params) {
      // Answers the model's id without the files having to be complete; the client follows the
      // rest through the progress method.
      const { spec, variantId } = request.parse(params);
      return { modelId: await models.download(spec, variantId) };
    },
    async 'local-inference/models/download/progress'(params) {
      const { modelId } = ofModel.parse(params);
      const state = await downloads.state(modelId);
      // An id without a download is no error: `null` tells the client that there is nothing to
      // follow.
      if (!state) return { progress: null };
      const { status, bytesDownloaded, totalBytes, speedBps, error } = state;
      // With 300 bytes left at 100 a second this gives 3. A speed of 0 or none is passed on as it
      // is, which avoids dividing by it.
      const etaSeconds = speedBps && Math.round((totalBytes - bytesDownloaded) / speedBps);
      // True for completed, failed and cancelled alike, so a client can stop asking; `status` and
      // `error` tell how it ended.
      const taskExited = status !== 'downloading';
      const progressPercent = percentOf(state);
      const counts = { bytesDownloaded, totalBytes, progressPercent, speedBps, etaSeconds };
      return { progress: { modelId, status, ...counts, error, taskExited } };
    },
    async 'local-inference/models/download/cancel'(params) {
      await downloads.cancel(ofModel.parse(params).modelId);
      return {};
    },
    async 'local-inference/models/delete'(params) {
      await models.delete(ofModel.parse(params).modelId);
      return {};
    },
    async 'local-inference/models/evict'(params) {
      // Frees the memory but keeps the files, unlike the deletion above.
      await models.evict(ofModel.parse(params).modelId);
      return {};
    },
    async 'local-inference/models/settings/read'(params) {
      return { settings: await models.settings(ofModel.parse(params).modelId) };
    },
    async 'local-inference/models/settings/update'(params) {
      // Both parses come before the write, so a bad request changes nothing. The record replaces
      // the stored one as a whole.
      const settings = settingsRecord.parse(params['settings']);
      await models.saveSettings(ofModel.parse(params).modelId, settings);
      return { settings };
    },
    async 'local-inference/huggingface/search'(params) {
      const { query, limit } = search.parse(params);
      // Without a limit 20 models are asked for; the schema refuses more than 100.
      const found = await searchHub(query, limit ?? 20, await models.hubHeaders());
      return {
        models: found.map(({ id, downloads: count }) => {
          const [author, modelName] = id.split('/');
          return { repoId: id, author, modelName, downloads: count };
        }),
      };
    },
    async 'local-inference/huggingface/repo/variants'(params) {
      const { repoId } = z.object({ repoId: z.string() }).parse(params);
      const variants = variantsOf(repoId, await listHubFiles(repoId, await models.hubHeaders()));
      const ready = new Set(await models.ready());
      const downloaded = variants.filter(({ modelId }) => ready.has(modelId));
      const memory = availableMemory();
      // `recommendedIndex` points into this very list, so its order must stay as `variantsOf` gave
      // it. The index is that of the first fitting variant with a rank of at most 45, such as
      // Q4_K_M with 4 × 10 + 5; failing that, of the last one that fits, or `null`. With 16 GB of
      // memory, up to 13.6 GB fits.
      return {
        variants: variants.map(({ files: _files, ...variant }) => variant),
        recommendedIndex: recommend(variants, memory),
        availableMemoryBytes: memory,
        downloadedQuants: downloaded.map(({ variantId }) => variantId),
        downloadedVariants: downloaded.map(({ modelId }) => modelId),
      };
    },
    'local-inference/chat-templates/builtin/list': async () => ({
      templates: await models.templates(),
    }),
  };
}
