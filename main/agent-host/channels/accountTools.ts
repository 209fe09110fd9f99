/** The agent's tools for a connected account, and the channel operations that serve them. */
import type { ChannelAccount } from '../../../shared/channelAccounts.ts';
import type { weChatTools as listedTools } from '../../../shared/weChatTools.ts';
import type { JsonObject } from '../../../shared/jsonObject.ts';

export type ChannelRequest = (operation: string, data: JsonObject) => Promise<unknown>;

interface AccountTool {
  operation: string;
  /** What the operation calls an argument. */
  fields?: Readonly<Record<string, string>>;
  /** Fields that no argument sets. */
  fixed?: JsonObject;
}

const article = { title: 'title', body: 'body', thumbId: 'cover_media_id' };
const request = { operation: 'operation', parameters: 'parameters' };

type WeChatTool = Exclude<keyof typeof listedTools, 'wechat_list_articles'>;

const weChatTools: Readonly<Record<WeChatTool | 'wechat_read' | 'wechat_write', AccountTool>> = {
  wechat_read: { operation: 'wechatAppRead', fields: request },
  wechat_write: { operation: 'wechatAppWrite', fields: request },
  wechat_article_metrics: { operation: 'wechatMetrics', fields: { date: 'date' } },
  wechat_mass_history: {
    operation: 'wechatMassHistory',
    fields: { end: 'end_date', days: 'days' },
  },
  wechat_read_article: { operation: 'wechatReadArticle', fields: { articleId: 'article_id' } },
  wechat_create_draft: { operation: 'sendDraft', fields: article },
  wechat_preview_draft: { operation: 'wechatPreview', fields: { mediaId: 'media_id', to: 'to' } },
  wechat_receipts: { operation: 'wechatReceipts' },
  wechat_read_draft: { operation: 'wechatReadDraft', fields: { mediaId: 'media_id' } },
  wechat_publish: { operation: 'agentSubmitWeChat', fields: article, fixed: { mode: 'publish' } },
  wechat_mass_send: { operation: 'agentSubmitWeChat', fields: article, fixed: { mode: 'mass' } },
  wechat_submission_status: {
    operation: 'agentWeChatSubmissionStatus',
    fields: { mode: 'mode', id: 'id' },
  },
  wechat_update_draft: {
    operation: 'agentUpdateWeChatDraft',
    fields: { mediaId: 'media_id', index: 'article_index', title: 'title', body: 'body' },
  },
};

const articleLists: Readonly<Record<string, string>> = {
  drafts: 'wechatDrafts',
  published: 'wechatArticles',
};

function articleListTool({ source, offset = 0 }: JsonObject): AccountTool {
  const isKnown = typeof source === 'string' && Object.hasOwn(articleLists, source);
  if (!isKnown) throw new Error('请选择草稿箱或发布记录。');
  return { operation: articleLists[source]!, fixed: { offset } };
}

const weComTools: Readonly<Record<string, AccountTool>> = Object.fromEntries(
  [
    { tool: 'read_wecom_document', kind: 'docRead', fields: { doc: 'doc_id' } },
    {
      tool: 'wecom_sheet',
      kind: 'sheetRead',
      fields: { doc: 'doc_id', sheet: 'sheet_id', start: 'start' },
    },
    {
      tool: 'wecom_drive',
      kind: 'driveList',
      fields: { space: 'space', user: 'user', folder: 'folder', start: 'start' },
    },
    { tool: 'wecom_file', kind: 'driveDownload', fields: { user: 'user', file: 'file' } },
  ].map(({ tool, kind, fields }) => [
    tool,
    { operation: 'wecomResource', fields, fixed: { kind } },
  ]),
);

function findTool({ platform }: ChannelAccount, method: string, args: JsonObject): AccountTool {
  if (platform === 'wechat' && method === 'wechat_list_articles') return articleListTool(args);
  const tools: Readonly<Record<string, AccountTool>> =
    platform === 'wechat' ? weChatTools : weComTools;
  const tool = Object.hasOwn(tools, method) && tools[method];
  if (tool) return tool;
  throw new Error(platform === 'wechat' ? '未知的公众号操作。' : '未知的企业微信文档操作。');
}

export async function runAccountTool(
  request: ChannelRequest,
  chosen: ChannelAccount,
  method: string,
  args: JsonObject,
): Promise<unknown> {
  const { operation, fields = {}, fixed } = findTool(chosen, method, args);
  const given = Object.entries(fields).map(([field, argument]) => [field, args[argument]]);
  const { account, authorization } = chosen;
  return request(operation, { account, authorization, ...Object.fromEntries(given), ...fixed });
}
