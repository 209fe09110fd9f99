import { randomBytes } from 'node:crypto';
import { createModelHub, type HubFileContent, type ModelHub } from './modelHub.ts';
import { type AnswerRow, writeTinyModel } from './tinyModel.ts';

/** What the small model knows; a later row wins over an earlier one. */
const rows: readonly AnswerRow[] = [
  ['', '你好，', '我是在', '这台电脑上', '运行的小模型。'],
  ['想一想', '<think>', '嗯……', '</think>', '想好了。'],
  [
    '看看文件夹',
    '<tool_call>{"name": "',
    'developer__tree',
    '", "arguments": ',
    '{"path": "."}',
    '}</tool_call>',
  ],
  ['diary.txt', '文件夹里有一篇日记。'],
  ['数星星', '又一颗，', '又一颗，'],
  ['晚安', '好梦。'],
];

/** What an assistant's prompts are full of: as single tokens they are read much faster. */
const common =
  'the |and |of |to |a |in |is |for |that |with |file|path|tion|ing |ent|"type":|"string"|' +
  '"description":|"properties":|":{"|"object"|"required":|"},"|name|tool|er |ed |es |or |user|' +
  'th|re|  |. |, |的|，|。|用户|文件';

export const DEMO_REPOSITORY = 'orvane-demo/tiny-chat-GGUF';

/** The hub with a model that answers, whole and in two files, one that is damaged, and one that is larger than any disk. */
export async function createDemoHub(): Promise<ModelHub> {
  const hub = await createModelHub();
  const model = writeTinyModel(rows, common.split('|'))[0]!;
  const [start, rest] = writeTinyModel(rows, common.split('|'), 2);
  const add = (repository: string, downloads: number, files: Record<string, HubFileContent>) =>
    hub.repositories.set(repository, { downloads, files: new Map(Object.entries(files)) });
  add(DEMO_REPOSITORY, 1_234_567, {
    'README.md': { content: Buffer.from('# Tiny chat') },
    'tiny-chat-Q4_K_M.gguf': { content: model },
    'Q6_K/tiny-chat-Q6_K-00001-of-00002.gguf': { content: start! },
    'Q6_K/tiny-chat-Q6_K-00002-of-00002.gguf': { content: rest! },
    'tiny-chat-Q8_0.gguf': { content: model, announced: { size: 2 ** 50 } },
  });
  add('orvane-demo/broken-chat-GGUF', 4_321, {
    // It arrives as announced, and no engine can read it.
    'broken-chat-Q4_K_M.gguf': { content: randomBytes(50_000) },
    'broken-chat-Q5_K_M.gguf': { content: model, announced: { sha256: '0'.repeat(64) } },
  });
  return hub;
}
