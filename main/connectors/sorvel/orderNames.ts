/** What an order does and what it is about, in words: its ids mean nothing to the user. */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import type { SorvelToolEntry } from './catalog.ts';
import { PROJECTS_PER_PAGE, readProjectEntries } from './projectEntries.ts';
import { cleanSorvelText } from './texts.ts';

const MOST_PAGES = 4;
const LONGEST_TITLE = 40;

/** Keyed by what follows "sorvel_" in a tool's name. */
const titles: Readonly<Record<string, string>> = {
  generate_image: '生成图片',
  generate_video: '生成视频',
  generate_audio: '生成音频',
  image_relight: '为图片重新打光',
  image_outpaint: '扩展图片',
  image_upscale: '放大图片',
  image_inpaint: '重绘图片局部',
  image_camera: '调整图片镜头',
  story_start: '把故事做成影片',
  story_generate: '把故事做成影片',
  story_pause: '暂停故事影片',
  story_resume: '继续故事影片',
  story_retry: '重做故事影片的片段',
  story_cancel: '取消故事影片',
  human_run: '开机并生成数字人视频',
  human_submit: '生成数字人视频',
  human_start: '启动数字人显卡',
  human_profile_create: '创建数字人形象',
  human_profile_update: '修改数字人形象',
  human_variant_create: '创建数字人形象的变体',
  human_voice_create: '创建音色',
  human_audio_register: '登记音频素材',
  canvas_acquire: '占用画布以便编辑',
  canvas_patch: '修改画布',
};

export function sorvelOrderTitle({ name, description }: SorvelToolEntry): string {
  const key = name.replace('sorvel_', '');
  const known = Object.hasOwn(titles, key) && titles[key];
  // What the site calls it; whoever gave the order has no word in this.
  const [own = ''] = cleanSorvelText(description).split(/[。；;\n]/);
  return known || (own.length <= LONGEST_TITLE && own) || '一项操作';
}

/** The first pages hold what people have worked on lately; empty when it is on none of them. */
async function findProjectTitle(
  id: string,
  readPage: (page: number) => Promise<unknown>,
): Promise<string> {
  for (let page = 1; page <= MOST_PAGES; page += 1) {
    const entries = readProjectEntries(await readPage(page));
    const project = entries.find((entry) => String(entry['drama_id'] ?? entry['id']) === id);
    if (project) return cleanSorvelText(project['title']);
    if (entries.length < PROJECTS_PER_PAGE) break;
  }
  return '';
}

/**
 * "项目：夏日短片（编号 301）"; without a name the number alone. An order that names several projects
 * could be meant for any of them.
 */
export async function describeSorvelProject(
  order: JsonObject,
  readPage: (page: number) => Promise<unknown>,
): Promise<string> {
  const { payload } = order;
  const named = [order, isObject(payload) ? payload : {}]
    .flatMap(({ drama_id, project_id }) => [drama_id, project_id])
    .filter((id) => id !== undefined)
    .map(String);
  // Any other text could pass for lines of the question.
  const ids = new Set(named.filter((id) => /^[\w-]{1,64}$/.test(id)));
  const lines = Array.from(ids, async (id) => {
    const title = await findProjectTitle(id, readPage).catch(() => '');
    return title ? `项目：${title}（编号 ${id}）` : `项目编号：${id}`;
  });
  return (await Promise.all(lines)).join('\n');
}
