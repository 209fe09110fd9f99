/*
 * Offers a model one tool that orders a picture, saves it and shows it to the user. A call first
 * reads the key and compares the paying account with the one noted when the turn began, then
 * chooses a model, sends the order and checks the bytes. Failures before the order are told as
 * such; once it has left, an unclear result blocks the tool for the rest of that turn. This block
 * is shared by the whole module and keyed by the turn's signal, so calls of one turn must carry
 * the same signal.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { z } from 'zod';
import { CLOUD_KEY_OWNER } from '../../../shared/cloudModels.ts';
import { createFile } from '../../config/changeFile.ts';
import { extensionName } from '../../config/records.ts';
import {
  type ConfigStore,
  type ExtensionRecord,
  messageOf,
  type ToolContent,
  type ToolSource,
} from '../../contracts.ts';
import { ownTool, ownToolSource, success, text } from '../ownTools.ts';
import {
  ImageRefusal,
  type ImageOrder,
  type ImageService,
  imageSizes,
  listImageModels,
  orderImage,
  UnconfirmedImageError,
  UNSENT_IMAGE,
} from './cloudImages.ts';
import { pictureType } from '../../pictures/pictureType.ts';

const imageInput = z.object({
  prompt: z.string().trim().min(1).max(4_000).describe('Subject, style, layout and any lettering'),
  aspect_ratio: z.enum(['1:1', '16:9', '9:16']).default('1:1'),
  quality: z.enum(['low', 'medium', 'high']).default('medium').describe('Higher costs more'),
});

/** Empty for an agent that runs without the application. */
export const serviceOrigin = (): string => process.env['ORVANE_SERVICE_ORIGIN'] ?? '';

/** Turns, by their signal, in which a model must not try again: it could pay twice. */
const unconfirmedTurns = new WeakSet<AbortSignal>();

/** The picture is paid for, so it is shown even where it cannot be kept. */
async function save(png: Buffer, folder: string): Promise<string> {
  // The Swedish locale writes dates as 2031-04-09, which becomes 20310409, so names sort by day.
  // The six random hex digits keep pictures of one day apart.
  const day = new Date().toLocaleDateString('sv').replaceAll('-', '');
  const path = join(folder, `图片-${day}-${randomBytes(3).toString('hex')}.png`);
  try {
    await createFile(path, 0o666, png);
    return `图片已保存：${path}`;
  } catch (error) {
    // The failure is returned as text and not thrown, so `run` goes on to show the picture and the
    // call counts as a success.
    return `图片已生成并显示在对话中，可以从那里下载，但没能存入工作文件夹：${messageOf(error)}`;
  }
}

/** The model does not get it: megabytes would go out again with every later message. */
function shownToUser(png: Buffer): ToolContent {
  const picture = { type: 'image', mimeType: 'image/png', data: png.toString('base64') };
  return { type: 'content', content: { ...picture, annotations: { audience: ['user'] } } };
}

/** The first image model of the catalogue that the key may use. */
async function chooseModel(service: ImageService): Promise<string> {
  // A refusal already has words for the user and passes unchanged. Other failures, such as a
  // timeout or a broken list, become the message that nothing was submitted, which holds because
  // the order comes later.
  const [model] = await listImageModels(service).catch((error: unknown) => {
    if (error instanceof ImageRefusal) throw error;
    throw new Error(UNSENT_IMAGE, { cause: error });
  });
  if (model) return model;
  throw new ImageRefusal('当前账号没有开通图片模型。');
}

async function generateImage(service: ImageService, picture: Omit<ImageOrder, 'model'>) {
  const order = { model: await chooseModel(service), ...picture };
  // The key is new for each call, so two wanted pictures with the same prompt are two orders.
  const headers = { 'Idempotency-Key': `agent-image-${randomUUID()}` };
  const { base64, requestId } = await orderImage(service, order, headers);
  const png = Buffer.from(base64, 'base64');
  // The order has been accepted by now, so bytes that are no PNG count as unconfirmed, not as
  // refused: the user may have paid for them.
  if (pictureType(png) !== 'image/png') throw new UnconfirmedImageError();
  return { png, requestId };
}

export function openImage(record: ExtensionRecord, config: ConfigStore): ToolSource {
  // A failed read gives undefined, so the promise kept in `payer` can wait for a later call
  // without an unhandled rejection.
  const readPayer = () => config.read(CLOUD_KEY_OWNER).catch(() => undefined);
  /** The account for which the turn began: nobody else pays for its pictures. */
  let payer = readPayer();

  async function readKey(): Promise<string> {
    const key = await config.secret('ORVANE_IMAGE_API_KEY');
    if (!key) throw new Error('请先登录 Orvane。');
    // `payer` is a promise from the start of the turn, while the other read is fresh. If the owner
    // went from A to B in between, the call stops before anything is sent.
    if ((await readPayer()) !== (await payer)) {
      throw new Error('Orvane 账号已切换，没有生成图片。');
    }
    return key;
  }

  const generate = ownTool({
    name: 'generate_image',
    description:
      "Generate one new picture from a description. It is shown to the user and saved as a PNG in the working folder. Each call costs the user's points: call it once for each picture that was asked for, and never again after a failure unless the user says so.",
    input: imageInput,
    readOnly: false,
    costsPoints: true,
    async inspect() {
      await readKey();
      return { warning: '生成一张图片会扣除积分，图片描述将发送至图片模型。' };
    },
    async run({ prompt, aspect_ratio, quality }, { workingDir, signal }) {
      if (unconfirmedTurns.has(signal)) throw new UnconfirmedImageError();
      const service = { origin: serviceOrigin(), key: await readKey(), signal };
      const request = { prompt, size: imageSizes[aspect_ratio], quality };
      const { png, requestId } = await generateImage(service, request).catch((error: unknown) => {
        // Only an unconfirmed order blocks the turn. After a refusal, such as too few points,
        // nothing was charged and another call may go ahead.
        if (error instanceof UnconfirmedImageError) unconfirmedTurns.add(signal);
        throw error;
      });
      const outcome = success(text(await save(png, workingDir)), shownToUser(png));
      return { ...outcome, structured: { orvane_request_id: requestId } };
    },
  });

  return {
    ...ownToolSource(extensionName(record), serviceOrigin() ? [generate] : []),
    // The read is started but not awaited; `readKey` awaits it when a call comes.
    begin: () => void (payer = readPayer()),
  };
}
