import { mediaPackage } from './mediaPackage.ts';

export interface Skill {
  id: string;
  title: string;
  description: string;
  category: string;
  kind: 'prompt' | 'bundled';
  revision: number;
  instructions?: string;
  extension?: string;
  launch?: object;
}

type Row = [id: string, title: string, category: string, description: string, content: string];

const promptRows: Row[] = [
  [
    'weekly-report',
    '示例周报',
    '办公',
    '把一周的记录整理成周报。',
    '按“本周完成、遇到的问题、下周计划”三节写周报，每条一句话，有数字就写数字。',
  ],
  [
    'meeting-minutes',
    '示例会议纪要',
    '办公',
    '从会议记录中整理出决定和待办。',
    '先列决定，再列待办；每项待办写明负责人和期限，记录里没有的标为“待定”。',
  ],
  [
    'table-review',
    '示例表格检查',
    '办公',
    '找出表格里的缺失、重复和异常。',
    '逐列检查缺失值、重复行和异常值，用表格列出位置和建议，不改动原文件。',
  ],
  [
    'polish-text',
    '示例文字润色',
    '创作',
    '让文字更简洁，意思不变。',
    '删去多余的词，拆开过长的句子，保留原意和专有名词；最后说明改了什么。',
  ],
  [
    'research-brief',
    '示例调研简报',
    '网络',
    '把公开资料写成注明出处的简报。',
    '先写三句话的结论，再分点给出依据，每点注明出处和日期。',
  ],
  [
    'tidy-folder',
    '示例文件整理',
    '电脑',
    '为杂乱的文件夹拟一份整理方案。',
    '先列出文件并给出整理方案，用户同意后才移动；不删除任何文件。',
  ],
  [
    'slide-outline',
    '示例演示提纲',
    '创作',
    '把一个主题拆成逐页的演示提纲。',
    '每页一个观点，写出标题和不超过三条要点，全篇不超过十二页。',
  ],
];

const bundledRows: Row[] = [
  ['browser', '示例浏览器', '网络', '打开网页，阅读和填写。', 'orvane-browser'],
  ['web-search', '示例联网搜索', '网络', '搜索公开的网页。', 'orvane-search'],
  ['desktop', '示例桌面操作', '电脑', '查看屏幕，操作桌面程序。', 'orvane-desktop'],
  ['computer', '示例电脑工具', '电脑', '处理本机的文档和表格。', 'computercontroller'],
  ['office-files', '示例办公文档', '办公', '制作文档、表格和演示文稿。', 'orvane-office'],
  ['image-generation', '示例图片生成', '创作', '按描述生成图片。', 'orvane-image'],
];

/** What a skill has beyond its row. */
const extras: { [id: string]: Partial<Skill> } = {
  'weekly-report': { revision: 3 },
  'slide-outline': {
    launch: {
      headline: '这次要讲什么？',
      placeholder: '输入主题和听众',
      skills: [],
      categories: [
        { title: '提纲', tasks: [{ title: '项目汇报', prompt: '拟一份项目汇报提纲：' }] },
      ],
    },
  },
};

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
  return [
    ...[...promptRows, media].map((row) => toSkill('prompt', row)),
    ...bundledRows.map((row) => toSkill('bundled', row)),
  ];
}
