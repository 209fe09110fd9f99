/** What the agent may do with the articles of an official account, besides the API's operations. */

interface WeChatTool {
  /** Changes nothing and sends nothing. */
  reads: boolean;
  /**
   * It also carries rules that the field list cannot express, such as lengths, ranges and whose
   * consent is needed.
   */
  description: string;
  /** Written like those of the API's operations. */
  fields: readonly string[];
}

/**
 * Splits the field names at blanks and leaves their marks on: 'source ?offset#' becomes 'source'
 * and '?offset#'. Splitting an empty text gives one empty name, which the filter drops, so a tool
 * without fields gets an empty list.
 */
function tool(reads: boolean, description: string, fields = ''): WeChatTool {
  return { reads, description, fields: fields.split(' ').filter(Boolean) };
}

/**
 * A leading "?" stands on fields that may be left out, and a closing "#" on those that hold
 * numbers. `cover_media_id` therefore has its "?" for publishing, where a default cover exists,
 * but not for creating a draft. `satisfies` checks each entry and still keeps the exact tool names
 * as keys.
 */
export const weChatTools = {
  wechat_publish: tool(
    false,
    '把一篇纯文本文章存为草稿并发表，不通知粉丝。body为正文，每行一段，最多16000字；cover_media_id为永久素材编号，省略则用默认封面。同一篇文章只发表一次，重复调用返回同一编号',
    'title body ?cover_media_id',
  ),
  wechat_mass_send: tool(
    false,
    '把一篇纯文本文章存为草稿并群发给全部粉丝，须用户明确授权，占用群发额度。参数同wechat_publish',
    'title body ?cover_media_id',
  ),
  wechat_submission_status: tool(
    true,
    '查看wechat_publish或wechat_mass_send的结果，mode为publish或mass，id由它们返回',
    'mode id',
  ),
  wechat_create_draft: tool(
    false,
    '只新建一篇纯文本草稿，不发表，须提供封面的永久素材编号',
    'title body cover_media_id',
  ),
  wechat_update_draft: tool(
    false,
    '替换草稿中一篇文章的标题和正文，article_index从0开始，正文为纯文本，原有排版会丢失',
    'media_id article_index# title body',
  ),
  wechat_preview_draft: tool(false, '把草稿的手机预览发给一个微信号，to为微信号', 'media_id to'),
  wechat_list_articles: tool(
    true,
    '列出草稿或已发表文章，每页10条，source为drafts或published，offset接着读',
    'source ?offset#',
  ),
  wechat_read_draft: tool(true, '读取草稿的正文', 'media_id'),
  wechat_read_article: tool(
    true,
    '读取已发表文章的正文，article_id由wechat_list_articles返回',
    'article_id',
  ),
  wechat_article_metrics: tool(
    true,
    '查看某一天各篇文章的阅读数据，date为YYYY-MM-DD，最晚为昨天',
    'date',
  ),
  wechat_mass_history: tool(
    true,
    '按日期核对群发记录，end_date为最后一天，days为1到7',
    '?end_date ?days#',
  ),
  wechat_receipts: tool(true, '列出用户在发布中心发表和群发的草稿及其任务编号'),
} satisfies Readonly<Record<string, WeChatTool>>;
