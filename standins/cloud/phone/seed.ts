/*
 * Makes the conversations that a new phone space starts with, out of a fixed table of talks. Each
 * talk becomes a Conversation, and each question and answer in it becomes two messages that share
 * a run id. Ids are hashes of names, so they come out the same on each run; only the times depend
 * on the `now` that is passed in.
 */
import { hash } from 'node:crypto';

export interface PhoneMessage {
  seq: number;
  role: 'user' | 'assistant';
  content: string;
  runId: string;
  failed?: boolean;
  search?: { mode: string; sources: { url: string; title: string; read: boolean }[] };
  points?: number;
  model?: string;
}

export interface Conversation {
  id: string;
  title: string;
  model: string;
  /** Counts the changes. */
  version: number;
  /**
   * Whole seconds, like the `now` that seededConversations takes.
   */
  updated: number;
  archived: boolean;
  activeRunId?: string;
  sourceShareId?: string;
  sourceMode?: string;
  messages: PhoneMessage[];
  /** The turns by what the client called them, so that none is run twice. */
  runs: { [clientMessageId: string]: string };
}

const model = 'nemotron-demo';
/**
 * The first 32 hex digits of the hash. The same name gives the same id, so two talks with one
 * title would clash within a space.
 */
export const idOf = (name: string) => hash('sha256', `phone ${name}`).slice(0, 32);
const runIdOf = (name: string) => hash('sha256', `run ${name}`);

export const sources = [
  {
    url: 'https://example.com/orvane-demo/market',
    title: '演示网页：示例市咖啡市场简报',
    read: true,
  },
  {
    url: 'https://example.com/orvane-demo/search',
    title: '演示网页：网页搜索是怎样工作的',
    read: false,
  },
];

/**
 * `more` is laid over the answer only, never over the question.
 */
type Turn = [question: string, answer: string, more?: Partial<PhoneMessage>];

/**
 * Numbers run from 1 without a gap: the turn at index 2 gives the question seq 5 and the answer
 * seq 6.
 */
function messagesOf(name: string, turns: Turn[]): PhoneMessage[] {
  return turns.flatMap(([question, answer, more], index) => {
    const runId = runIdOf(`${name} ${index}`);
    const asked: PhoneMessage = { seq: index * 2 + 1, role: 'user', content: question, runId };
    const answered = { role: 'assistant' as const, content: answer, runId, points: 0.02, model };
    // `more` comes last so that it can replace the defaults, as the failed turn does when it sets
    // its points from 0.02 to 0.
    return [asked, { seq: index * 2 + 2, ...answered, ...more }];
  });
}

/**
 * Thirty turns make sixty messages.
 */
const longTalk = Array.from({ length: 30 }, (_, index): Turn => {
  const day = index + 1;
  return [
    `示例：第 ${day} 天的安排`,
    `示例回答：第 ${day} 天上午看**老城**，下午坐船，晚上在码头吃饭。`,
  ];
});

const talks: { title: string; turns: Turn[]; more?: Partial<Conversation> }[] = [
  {
    title: '示例：咖啡市场怎么样',
    turns: [
      [
        '今年咖啡店多了吗？',
        '演示网页说，示例市共有 240 家咖啡店，比上一年多 12%。[1]',
        { search: { mode: 'web', sources } },
      ],
    ],
  },
  { title: '示例：三十天旅行计划', turns: longTalk },
  {
    title: '示例：没有完成的一轮',
    turns: [['把这份合同翻成英文', '', { failed: true, points: 0 }]],
  },
  {
    title: '示例：电脑上的周报',
    turns: [['周报写到哪里了？', '示例回答：第三节还缺数据。']],
    more: { sourceShareId: 'share-demo', sourceMode: 'sync' },
  },
  { title: '示例：已归档的问答', turns: [['你好', '你好。']], more: { archived: true } },
  { title: '示例：会议纪要', turns: [['整理要点', '示例回答：\n\n1. 定下日期\n2. 分好工']] },
  { title: '示例：菜谱', turns: [['番茄炒蛋怎么做', '示例回答：先炒蛋，再炒番茄。']] },
];

/** There are more than a list shows at first, and one is longer than a page. */
export function seededConversations(now: number): Conversation[] {
  // The order of the table is the order of age: the first talk was updated one hour before `now`,
  // the seventh seven hours before. `more` is spread last, or `archived: true` would be
  // overwritten by the default.
  return talks.map(({ title, turns, more }, index) => ({
    id: idOf(title),
    title,
    model,
    version: 1,
    updated: now - 3_600 * (index + 1),
    archived: false,
    messages: messagesOf(title, turns),
    runs: {},
    ...more,
  }));
}
