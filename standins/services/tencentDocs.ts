import { randomUUID } from 'node:crypto';
import type { Double, ServiceReply, ServiceRequest } from './contract.ts';
import { answerMcp, type McpMessage, type McpTool } from './mcp.ts';
import { agreedPage, agreementPage, demonstrationPage, escapeHtml } from './pages.ts';

/** Whoever agrees on the page gets one that begins like this. */
const TOKEN = 'orvane-demo-tencent-docs';
const CODE = /^[0-9a-f]{16}$/;

/** Whoever has a document's address may edit it. */
const EVERYBODY_EDITS = 3;

interface TencentDocument {
  title: string;
  /** Who may do what; unset, the document is private. */
  policy?: number;
  blocks: string[];
}

export interface TencentDocs extends Double {
  documents: Map<string, TencentDocument>;
  /** What was uploaded, by the id that a document names. */
  images: Map<string, Buffer>;
  /** From now on the tokens given so far are refused with 401. */
  revokeTokens: () => void;
  /** What the user's click on the page of this code does. */
  approve: (code: string) => void;
  /** The code can no longer be agreed to. */
  expire: (code: string) => void;
}

const text = { type: 'string' };
const number = { type: 'integer' };

function createTools({ documents, images }: Pick<TencentDocs, 'documents' | 'images'>) {
  const summaries = () =>
    [...documents].map(([id, { title }]) => ({
      file_id: id,
      title,
      url: `https://docs.qq.com/smartcanvas/${id}`,
    }));
  const find = (id: unknown) => {
    const document = documents.get(String(id));
    if (!document) throw new Error('没有这个文档。');
    return document;
  };
  const reading: McpTool[] = [
    {
      name: 'manage.recent_online_file',
      description: '最近打开的在线文档。',
      properties: { num: number, count: number, order_by: number },
      run: ({ num, count }) => {
        const start = (Number(num) - 1) * Number(count);
        return { files: summaries().slice(start, start + Number(count)) };
      },
    },
    {
      name: 'manage.search_file',
      description: '按标题搜索文档。',
      properties: { keyword: text },
      required: ['keyword'],
      run: ({ keyword }) => ({
        files: summaries().filter(({ title }) => title.includes(String(keyword))),
      }),
    },
    {
      name: 'manage.refresh_token',
      description: '更换个人 Token。',
      properties: {},
      run: () => ({ token: TOKEN }),
    },
    {
      name: 'smartcanvas.read',
      description: '读取智能文档的内容。',
      properties: { file_id: text, page_id: text, size: number },
      required: ['file_id'],
      run: ({ file_id: id }) => ({ ...find(id) }),
    },
  ];
  const writing: McpTool[] = [
    {
      name: 'smartcanvas.edit',
      description: '编辑智能文档，默认追加到末尾。',
      properties: { file_id: text, page_id: text, id: text, action: text, content: text },
      required: ['file_id', 'action', 'content'],
      run: ({ file_id: id, content }) => ({ blocks: find(id).blocks.push(String(content)) }),
    },
    {
      name: 'smartcanvas.create',
      description: '新建智能文档。',
      properties: { title: text, content: text },
      required: ['title'],
      run: ({ title, content }) => {
        const id = randomUUID().replaceAll('-', '').slice(0, 12);
        documents.set(id, {
          title: String(title),
          blocks: typeof content === 'string' ? [content] : [],
        });
        return { file_id: id };
      },
    },
    {
      name: 'manage.delete_file',
      description: '删除文档。',
      properties: { file_id: text },
      required: ['file_id'],
      run: ({ file_id: id }) => ({ deleted: documents.delete(String(id)) }),
    },
    {
      name: 'manage.set_privilege',
      description: `设置文档权限，policy 为 ${EVERYBODY_EDITS} 时所有人可编辑。`,
      properties: { file_id: text, policy: number },
      required: ['file_id', 'policy'],
      run: ({ file_id: id, policy }) => ({ policy: (find(id).policy = Number(policy)) }),
    },
    {
      name: 'upload_image',
      description: '上传图片，取得 image_id。',
      properties: { image_base64: text, file_name: text },
      required: ['image_base64'],
      run: ({ image_base64: content }) => {
        const id = `img_${randomUUID().slice(0, 8)}`;
        images.set(id, Buffer.from(String(content), 'base64'));
        return { image_id: id };
      },
    },
  ];
  return [reading, writing];
}

/** Tencent Docs: its pages, the token service behind them and the tools for agents. */
export function createTencentDocs(): TencentDocs {
  const codes = new Map<string, 'approved' | 'expired'>();
  const refused = new Set<string>();
  const given = new Set<string>([TOKEN]);
  const documents: TencentDocs['documents'] = new Map([
    [
      'DWeek38Margin',
      { title: '第 38 周毛利说明', blocks: ['毛利率 31.2%，比上周高 0.8 个百分点。'] },
    ],
    ['DPlanOctober', { title: '十月上新计划', blocks: ['10 月 12 日前完成六款新品的图文。'] }],
  ]);
  const images: TencentDocs['images'] = new Map();
  const tools = createTools({ documents, images });

  const isAccepted = (token: string) => token.startsWith(TOKEN) && !refused.has(token);

  async function answerTool(request: ServiceRequest): Promise<ServiceReply> {
    const { authorization = '' } = request.headers;
    if (request.method !== 'POST') return { status: 405, body: '' };
    if (!isAccepted(authorization)) return { status: 401, body: { message: 'invalid token' } };
    given.add(authorization);
    const message = JSON.parse(request.body.toString()) as McpMessage;
    const answer = await answerMcp(message, tools);
    return answer ? { body: answer } : { status: 202, body: '' };
  }

  function answerTokenRequest(code: string): ServiceReply {
    const state = codes.get(code);
    if (state === 'expired') return { body: { ret: 14151 } };
    if (!state) return { body: { ret: 11510 } };
    return { body: { ret: 0, data: { token: `${TOKEN}-${code}` } } };
  }

  function answerAgreement({ method }: ServiceRequest, code: string): ServiceReply {
    const title = '腾讯文档授权';
    if (!CODE.test(code)) return { status: 400, ...demonstrationPage(title, '<p>链接无效。</p>') };
    if (method !== 'POST') return agreementPage(title, '允许 Orvane 读取和编辑你的文档？');
    codes.set(code, 'approved');
    return agreedPage(title);
  }

  function showDocument(path: string): ServiceReply {
    const document = documents.get(path.split('/').at(-1) ?? '');
    const blocks = document?.blocks.map((block) => `<p>${escapeHtml(block)}</p>`);
    if (document && blocks) return demonstrationPage(document.title, blocks.join(''));
    const links = [...documents].map(
      ([id, { title }]) => `<li><a href="/smartcanvas/${id}">${escapeHtml(title)}</a></li>`,
    );
    return demonstrationPage('腾讯文档', `<ul>${links.join('')}</ul>`);
  }

  return {
    origin: 'https://docs.qq.com',
    credentials: `腾讯文档: 手动填写 Token ${TOKEN}`,
    documents,
    images,
    revokeTokens: () => given.forEach((token) => refused.add(token)),
    approve: (code) => void codes.set(code, 'approved'),
    expire: (code) => void codes.set(code, 'expired'),
    answer: (request) => {
      const code = request.query.get('code') ?? '';
      switch (request.path) {
        case '/openapi/mcp':
          return answerTool(request);
        case '/oauth/v2/mcp/token/get':
          return answerTokenRequest(code);
        case '/scenario/open-claw.html':
          return answerAgreement(request, code);
        case '/open/auth/mcp.html':
          return demonstrationPage('个人 Token', `<p>给 Agent 用：<code>${TOKEN}</code></p>`);
        default:
          return showDocument(request.path);
      }
    },
  };
}
