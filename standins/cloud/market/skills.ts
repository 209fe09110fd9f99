/*
 * Puts together the list of skills, of which there are two kinds: prompts, which carry their
 * instructions, and bundled ones, which name an extension. Both start as rows of the same shape,
 * and the kind decides what the last item of a row means. Most prompt texts are read on import,
 * but the media skill is built at each call, because its text contains the caller's origin and the
 * path of the package.
 */
import { instructionsOf } from './instructions.ts';
import { mediaPackage } from './mediaPackage.ts';

export interface Skill {
  id: string;
  title: string;
  description: string;
  category: string;
  kind: 'prompt' | 'bundled';
  /**
   * Chat references carry this number, and one with a different number is not resolved.
   */
  revision: number;
  /**
   * Set for the kind `prompt`; bundled skills have `extension` instead.
   */
  instructions?: string;
  extension?: string;
  launch?: object;
}

type Row = [id: string, title: string, category: string, description: string, content: string];

/** The text of each lies in `instructions/`. */
const promptRows = (
  [
    ['weekly-report', '周报', '办公', '把一周的记录整理成上级两分钟能看完的周报。'],
    ['meeting-brief', '会议纪要', '办公', '从会议记录中整理出决定、待办和未决问题。'],
    ['xlsx-audit', '表格检查', '办公', '找出表格里的缺失、重复、异常和算错的合计，不改动原文件。'],
    ['brand-voice', '文字润色', '创作', '让文字更简洁、更好读，意思不变，并说明改了什么。'],
    ['research-brief', '调研简报', '网络', '查证一个问题，写成有结论、有出处的简报。'],
    ['data-clean', '文件整理', '电脑', '为杂乱的文件夹拟一份整理方案，你同意后才移动和改名。'],
    ['ppt-story', '演示提纲', '创作', '把一个主题拆成逐页的提纲，每页一个结论。'],
    ['video-shot', '短视频脚本', '创作', '写出开头、分镜、口播和屏幕文字，可以直接照着拍。'],
  ] as const
).map((row): Row => [...row, instructionsOf(row[0])]);

const bundledRows: Row[] = [
  ['browser', '浏览器', '网络', '打开网页，阅读、点击和填写。', 'orvane-browser'],
  ['web-search', '联网搜索', '网络', '搜索公开的网页，并读取正文。', 'orvane-search'],
  ['desktop', '桌面操作', '电脑', '查看屏幕，操作桌面上的程序。', 'orvane-desktop'],
  ['computer', '电脑工具', '电脑', '处理本机的文件、文档和表格。', 'computercontroller'],
  ['office-files', '办公文档', '办公', '制作和修改文档、表格和演示文稿。', 'orvane-office'],
  ['image-generation', '图片生成', '创作', '按描述生成插图和配图。', 'orvane-image'],
];

/**
 * These values are spread last and so win over the row: `weekly-report` gets revision 3 in place
 * of 1.
 */
const extras: { [id: string]: Partial<Skill> } = {
  'weekly-report': { revision: 3 },
  'ppt-story': {
    launch: {
      headline: '这次要讲什么？',
      placeholder: '输入主题、听众和时长',
      skills: [],
      categories: [
        {
          title: '提纲',
          tasks: [
            {
              title: '项目汇报',
              prompt:
                '拟一份 10 分钟的项目汇报提纲，听众是部门负责人，希望他们批准下一阶段的预算。项目情况：',
            },
            {
              title: '产品介绍',
              prompt: '拟一份 8 分钟的产品介绍提纲，听众是第一次见面的客户。产品和客户情况：',
            },
            {
              title: '内部培训',
              prompt: '拟一份 30 分钟的培训提纲，听众是新同事，每部分配一个练习。培训内容：',
            },
          ],
        },
      ],
    },
  },
};

/**
 * An id without extras spreads `undefined`, which adds nothing.
 */
function toSkill(kind: Skill['kind'], [id, title, category, description, content]: Row): Skill {
  const own = kind === 'prompt' ? { instructions: content } : { extension: content };
  return { id, title, description, category, kind, revision: 1, ...own, ...extras[id] };
}

export async function skillsAt(origin: string): Promise<Skill[]> {
  const { path } = await mediaPackage();
  const media: Row = [
    'media-operations',
    '示例媒体运营',
    '创作',
    '安装本机的发布工具。演示版不会发布任何内容。',
    `发布工具包：${origin}${path}\n先阅读工具包里对应平台的 SKILL.md。演示版不会发布任何内容。`,
  ];
  // Catalog pages are cut by index, so this order must stay the same from one request to the next.
  return [
    ...[...promptRows, media].map((row) => toSkill('prompt', row)),
    ...bundledRows.map((row) => toSkill('bundled', row)),
  ];
}
