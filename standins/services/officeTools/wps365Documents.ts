/*
 * Serves a small set of office tools as an MCP server over standard input and output. Each input
 * line is parsed as one message and handed to `answerMcp` together with the tool table, and an
 * answer, if there is one, is printed as one line of JSON. The documents are constants in memory:
 * no tool changes them, and nothing is kept between starts.
 */
import { createInterface } from 'node:readline';
import { answerMcp, type McpMessage, type McpTool } from '../mcp.ts';
import type { DocumentCommands } from './contract.ts';

const text = { type: 'string' };
const delegated = { type: 'string', enum: ['app', 'delegated'] };
const documents = [
  { file_id: 'w365-budget', title: '年度预算', content: '市场费用 120 万元。' },
  { file_id: 'w365-rota', title: '值班表', content: '周一：林晓。' },
];

const tools: McpTool[] = [
  {
    name: 'drive_search',
    description: '搜索企业云文档。',
    properties: { keyword: text, token_type: delegated },
    required: ['keyword', 'token_type'],
    run: ({ keyword }) => ({
      files: documents.filter(({ title }) => title.includes(String(keyword))),
    }),
  },
  {
    name: 'airpage_read',
    description: '读取智能文档。',
    properties: { file_id: text, token_type: delegated },
    required: ['file_id', 'token_type'],
    run: ({ file_id: id }) => documents.find((document) => document.file_id === id),
  },
  {
    name: 'airpage_append',
    description: '在智能文档末尾追加内容。',
    properties: { file_id: text, content: text, token_type: delegated },
    required: ['file_id', 'content', 'token_type'],
    // Only repeats the content; a later `airpage_read` gives the same text as before.
    run: ({ content }) => ({ appended: content }),
  },
  {
    name: 'sheet_get_all',
    description: '读取整张表，结果很长。',
    properties: { token_type: delegated },
    // Rows are numbered from 0, so the last one is 39999.
    run: () => ({ rows: Array.from({ length: 40_000 }, (_, row) => `第 ${row} 行`) }),
  },
  {
    name: 'drive_list_departments',
    description: '只接受应用身份。',
    properties: { token_type: { type: 'string', enum: ['app'] } },
    run: () => ({}),
  },
];

export const runWps365Documents: DocumentCommands = async ({ args }) => {
  if (args.join(' ') !== 'mcp serve') throw new Error(`unknown command: ${args.join(' ')}`);
  // Runs until the input ends. Each message is answered before the next is taken, so answers keep
  // the order of the requests. A line that is not JSON throws and ends the server.
  for await (const line of createInterface({ input: process.stdin })) {
    const answer = await answerMcp(JSON.parse(line) as McpMessage, [tools]);
    if (answer) console.log(JSON.stringify(answer));
  }
  return '';
};
