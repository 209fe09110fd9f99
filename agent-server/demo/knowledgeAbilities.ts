/** How the demo model finds its way in the cloud library and in the knowledge bases. */
import { z } from 'zod';
import type { Ability, Call } from './ability.ts';

const LIST = 'orvane-knowledge__library_list';
const READ = 'orvane-knowledge__library_read';
const BASES = 'orvane-knowledge__enterprise_knowledge_list';
const SEARCH = 'orvane-knowledge__search';
const FILM = 'orvane-knowledge__drama_research';
const VIDEO = 'orvane-knowledge__video_read';
const QUOTE_LENGTH = 300;

const withoutTool = '这需要「知识中心」扩展。请先登录并在技能页面开启它，再开始新对话。';
const libraryFile =
  /(?:读取|读一下|阅读|打开|看看|总结|概括)资料库(?:里|中)?的?[「《"“]?(?<name>[^」》"”\n，,。？?]+)/;
const library = /资料库|云文件/;
const bases = /(?:哪些|什么|列出|看看)[^]*企业知识库|企业知识库[^]*(?:哪些|什么)/;
const search = /^(?:请?检索|搜索|查找|查一下)?(?<where>知识中心|影视库)\s*[:：]?\s*(?<query>[^]+)$/;

/** What the window writes into the message of an attached video. */
const attachedVideo = /^video_read id=([0-9a-f-]{36})。/m;

/** An attached video is looked at, whatever is asked about it. */
export function readAttachedVideo(sent: string): Call | undefined {
  const id = attachedVideo.exec(sent)?.[1];
  return id ? { tool: VIDEO, input: { id } } : undefined;
}

export const knowledgeAbilities: readonly Ability[] = [
  {
    withoutTool,
    recognise: (text) => (bases.test(text) ? { tool: BASES, input: {} } : undefined),
  },
  {
    example: '检索公共知识，例如：检索知识中心：短视频脚本',
    withoutTool,
    recognise(text) {
      const { where, query } = search.exec(text)?.groups ?? {};
      const tool = where === '影视库' ? FILM : SEARCH;
      return query ? { tool, input: { query: query.slice(0, 500) } } : undefined;
    },
  },
  {
    example: '查看资料库，例如：我的资料库里有什么；读取资料库里的「周会记录」',
    withoutTool,
    recognise(text) {
      const name = libraryFile.exec(text)?.groups?.['name']?.trim();
      if (name && !/^(?:文件|内容|资料)$/.test(name)) return { tool: LIST, input: { query: name } };
      return library.test(text) ? { tool: LIST, input: {} } : undefined;
    },
  },
];

const quote = (text: string) => {
  const start = text.trim().slice(0, QUOTE_LENGTH);
  return `> ${start.replaceAll('\n', '\n> ')}${text.trim().length > start.length ? '…' : ''}`;
};

const passages = z.object({
  hits: z.array(z.object({ title: z.string(), text: z.string() })),
});

const answers = {
  [LIST]: z
    .object({ total: z.number(), files: z.array(z.object({ id: z.string(), name: z.string() })) })
    .transform(({ total, files }) => {
      if (total === 0) return '资料库里没有这样的文件。';
      return `资料库里有 ${total} 个文件：\n\n${files.map(({ name }) => `- ${name}`).join('\n')}`;
    }),
  [READ]: z
    .object({ file: z.object({ name: z.string() }), text: z.string() })
    .transform(({ file, text }) => `资料库里「${file.name}」的开头是：\n\n${quote(text)}`),
  [BASES]: z
    .object({ items: z.array(z.object({ team: z.string(), project: z.string() })) })
    .transform(({ items }) => {
      if (items.length === 0) return '你还没有企业知识库。';
      const names = items.map(({ team, project }) => `- ${team} / ${project}`);
      return `你可以使用 ${items.length} 个企业知识库：\n\n${names.join('\n')}`;
    }),
  [SEARCH]: passages.transform(({ hits }) => describePassages('知识中心', hits)),
  [FILM]: passages.transform(({ hits }) => describePassages('影视库', hits)),
};

function describePassages(where: string, hits: readonly { title: string; text: string }[]): string {
  if (hits.length === 0) return `${where}里没有找到相关内容。`;
  const passages = hits.slice(0, 3).map(({ title, text }) => `${quote(text)}\n>\n> ——《${title}》`);
  return `${where}里找到 ${hits.length} 段；演示模型只引用原文，不整理结论：\n\n${passages.join('\n\n')}`;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // A long answer reaches the model shortened.
    return undefined;
  }
}

export function describeKnowledge(tool: string, result: string): string | undefined {
  const answer = Object.hasOwn(answers, tool) ? answers[tool as keyof typeof answers] : undefined;
  return answer?.safeParse(parse(result)).data;
}

/** A file that the user named is read once the list has told its id. */
export function readListedFile(request: string, tool: string, result: string): Call | undefined {
  if (tool !== LIST || !libraryFile.test(request)) return undefined;
  const { files } =
    z.object({ files: z.array(z.object({ id: z.string() })) }).safeParse(parse(result)).data ?? {};
  const [file] = files ?? [];
  return file && { tool: READ, input: { file_id: file.id } };
}

const record = z.object({
  refs: z.array(z.object({ title: z.string(), text: z.string() })).min(1),
});

/** A window has looked into the knowledge bases before it sent the question. */
export function quoteLookup(sent: string): string | undefined {
  const json = /^知识库检索记录：(.+)$/m.exec(sent)?.[1];
  const refs = json && record.safeParse(parse(json)).data?.refs;
  return refs ? describePassages('知识库', refs) : undefined;
}
