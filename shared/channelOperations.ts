/** What the agent may ask of a connected official account or of a company's WeCom. */

/**
 * `R` reads with the parameters in the address, `Q` with a JSON body. `W` writes with a JSON body,
 * `D` with the parameters in the address, `F` by uploading a picture of this computer.
 */
type Mode = 'R' | 'Q' | 'W' | 'D' | 'F';

/**
 * One row of the table below: what to call, how to send it and which parameters may go along. The
 * name of the operation is not in it, as the table holds it as the key. The marks in fields are
 * part of the texts, so code that compares a parameter with them must take the marks off first:
 * ?index# of article_delete stands for a parameter index that may be absent and is a whole number.
 * The type cannot check this notation. Entries are shared objects, so changing one changes it for
 * every reader.
 */
export interface WeChatAppOperation {
  /**
   * Says both how the parameters travel and whether the operation changes anything, so it must fit
   * the two at once. The way of sending alone does not tell reads from writes: tag_users and
   * tag_assign both send a JSON body, but the first is Q and the second W. Nor does D stand for
   * every deletion: tag_delete sends its tag in the body and is W, while service_delete puts
   * kf_account into the address and is D. The F entries name local_file among their fields. An
   * operation that writes but is marked R or Q would pass as a read in isReadOperation.
   */
  mode: Mode;
  /** The path at the WeChat official-account API. */
  path: string;
  /** The question before a write shows it, too. */
  description: string;
  /**
   * The allowed parameters. `?` before a name: it may be absent. Behind it, `#` means a whole number
   * from 0, `[]` a list that is not empty, `{}` an object, and nothing a text.
   */
  fields: readonly string[];
}

/**
 * Makes one entry of wechatAppOperations, so that an operation can be written as a few texts
 * instead of an object with a list. Path and description are both plain strings, and the compiler
 * will not notice when they change places. An operation without parameters, such as draft_count,
 * leaves out the last argument. Nothing is checked here: a name that stands twice stays twice, and
 * an unknown mark becomes part of the name. The names keep the order in which they are written, so
 * tagid# openid_list[] becomes a list with tagid# first and openid_list[] second.
 */
function row(mode: Mode, path: string, description: string, fields = ''): WeChatAppOperation {
  // Single blanks separate the parameters, so openid ?lang gives two texts, openid and ?lang, with
  // the marks left on. Where two blanks meet, or where there is no text at all, split yields an
  // empty text, and filter(Boolean) drops it; otherwise the list would hold a parameter without a
  // name. Only the blank separates: a tab or a line break would stay inside a name. The long list
  // of service_send gives 14 texts, with touser and msgtype required and twelve optional. Each
  // call makes a list of its own, so entries do not share one.
  return { mode, path, description, fields: fields.split(' ').filter(Boolean) };
}

/**
 * Goes by the mode alone; neither the name nor the path counts. R and Q give true, so users_list
 * and tag_users are reads, while W, D and F give false. That makes every upload a write, even
 * temporary_image, and service_typing too, which only sets a typing state. A letter added to Mode
 * later counts as a write until it is named here. The function takes the entry and not its name,
 * so the caller has to look it up first and deal with a name the table lacks: taking mode out of
 * undefined throws a TypeError.
 */
export const isReadOperation = ({ mode }: WeChatAppOperation) => mode === 'R' || mode === 'Q';

/**
 * Of the parameters, fields tells only name, presence and kind. Finer limits, such as 50 people
 * for tag_assign or 20 for blacklist_add, stand only in the description, and so does the rule that
 * service_send takes the object named by msgtype, as all twelve objects are optional there. Some
 * operations feed others: article_image returns the URLs for pictures in draft_add, and
 * publish_draft the publish_id for publication_status. Leaving out an optional field can widen the
 * effect: article_delete without index deletes the whole group. A new entry needs its mode chosen
 * by effect, since reads are told from writes by it.
 */
export const wechatAppOperations: Readonly<Record<string, WeChatAppOperation>> = {
  users_list: row(
    'R',
    '/cgi-bin/user/get',
    '列出粉丝的OpenID，每次最多10000个，next_openid接着读',
    '?next_openid',
  ),
  user_get: row('R', '/cgi-bin/user/info', '查看一位粉丝的资料、标签和关注时间', 'openid ?lang'),
  users_batch: row(
    'Q',
    '/cgi-bin/user/info/batchget',
    '批量查看粉丝资料，user_list各项含openid，最多100位',
    'user_list[]',
  ),
  user_remark: row('W', '/cgi-bin/user/info/updateremark', '修改粉丝备注', 'openid remark'),
  tags_list: row('R', '/cgi-bin/tags/get', '列出全部用户标签和各标签的粉丝数'),
  tag_create: row('W', '/cgi-bin/tags/create', '新建用户标签，tag传name', 'tag{}'),
  tag_rename: row('W', '/cgi-bin/tags/update', '重命名用户标签，tag传id和name', 'tag{}'),
  tag_delete: row('W', '/cgi-bin/tags/delete', '删除用户标签，tag传id', 'tag{}'),
  tag_users: row('Q', '/cgi-bin/user/tag/get', '列出某个标签下的粉丝OpenID', 'tagid# ?next_openid'),
  user_tags: row('Q', '/cgi-bin/tags/getidlist', '查看一位粉丝的标签', 'openid'),
  tag_assign: row(
    'W',
    '/cgi-bin/tags/members/batchtagging',
    '给指定粉丝批量打标签，最多50位',
    'tagid# openid_list[]',
  ),
  tag_remove: row(
    'W',
    '/cgi-bin/tags/members/batchuntagging',
    '批量移除粉丝标签',
    'tagid# openid_list[]',
  ),
  blacklist_get: row(
    'Q',
    '/cgi-bin/tags/members/getblacklist',
    '列出黑名单中的粉丝OpenID',
    '?begin_openid',
  ),
  blacklist_add: row(
    'W',
    '/cgi-bin/tags/members/batchblacklist',
    '拉黑指定粉丝，最多20位',
    'openid_list[]',
  ),
  blacklist_remove: row(
    'W',
    '/cgi-bin/tags/members/batchunblacklist',
    '解除粉丝黑名单',
    'openid_list[]',
  ),
  menu_current: row(
    'R',
    '/cgi-bin/get_current_selfmenu_info',
    '查看正在使用的自定义菜单，也含公众号后台设置的菜单',
  ),
  menu_list: row('R', '/cgi-bin/menu/get', '查看用接口创建的默认菜单和个性化菜单'),
  menu_create: row(
    'W',
    '/cgi-bin/menu/create',
    '创建或覆盖默认菜单，button为最多3个一级菜单，子菜单用sub_button，先读现有菜单',
    'button[]',
  ),
  menu_delete: row('D', '/cgi-bin/menu/delete', '删除全部菜单，包括个性化菜单'),
  menu_conditional_create: row(
    'W',
    '/cgi-bin/menu/addconditional',
    '添加个性化菜单',
    'button[] matchrule{}',
  ),
  menu_conditional_delete: row('W', '/cgi-bin/menu/delconditional', '删除指定个性化菜单', 'menuid'),
  menu_match: row(
    'Q',
    '/cgi-bin/menu/trymatch',
    '查看某位用户会看到的个性化菜单，user_id为OpenID或微信号',
    'user_id',
  ),
  autoreply: row('R', '/cgi-bin/get_current_autoreply_info', '查看自动回复规则'),
  service_send: row(
    'W',
    '/cgi-bin/message/custom/send',
    '向指定用户发送客服消息，msgtype对应同名对象，文本为text.content，受互动窗口限制',
    'touser msgtype ?text{} ?image{} ?voice{} ?video{} ?music{} ?news{} ?mpnews{} ?mpnewsarticle{} ?msgmenu{} ?wxcard{} ?miniprogrampage{} ?customservice{}',
  ),
  service_typing: row(
    'W',
    '/cgi-bin/message/custom/typing',
    '客服输入状态，Typing或CancelTyping',
    'touser command',
  ),
  service_list: row('R', '/cgi-bin/customservice/getkflist', '列出客服账号'),
  service_online: row('R', '/cgi-bin/customservice/getonlinekflist', '列出在线客服和接待人数'),
  service_create: row('W', '/customservice/kfaccount/add', '添加客服账号', 'kf_account nickname'),
  service_update: row(
    'W',
    '/customservice/kfaccount/update',
    '更新客服昵称',
    'kf_account nickname',
  ),
  service_invite: row(
    'W',
    '/customservice/kfaccount/inviteworker',
    '邀请微信号绑定客服',
    'kf_account invite_wx',
  ),
  service_delete: row('D', '/customservice/kfaccount/del', '删除客服账号', 'kf_account'),
  service_avatar: row(
    'F',
    '/customservice/kfaccount/uploadheadimg',
    '设置客服头像，用本地JPG',
    'kf_account local_file',
  ),
  session_create: row(
    'W',
    '/customservice/kfsession/create',
    '指派客服接待用户',
    'kf_account openid',
  ),
  session_close: row('W', '/customservice/kfsession/close', '关闭客服会话', 'kf_account openid'),
  session_get: row(
    'R',
    '/customservice/kfsession/getsession',
    '查看某位用户正由哪位客服接待',
    'openid',
  ),
  session_list: row(
    'R',
    '/customservice/kfsession/getsessionlist',
    '列出某位客服正在接待的会话',
    'kf_account',
  ),
  session_waiting: row('R', '/customservice/kfsession/getwaitcase', '列出等待接待的会话'),
  session_history: row(
    'Q',
    '/customservice/msgrecord/getmsglist',
    '读取客服聊天记录，时间为Unix秒，时段不超过24小时，msgid从1开始，number最多10000',
    'starttime# endtime# msgid# number#',
  ),
  material_count: row('R', '/cgi-bin/material/get_materialcount', '查看各类永久素材的数量'),
  material_list: row(
    'Q',
    '/cgi-bin/material/batchget_material',
    '列出永久素材，type为image、voice、video或news，count为1到20',
    'type offset# count#',
  ),
  material_get: row('Q', '/cgi-bin/material/get_material', '读取一个永久素材', 'media_id'),
  material_delete: row('W', '/cgi-bin/material/del_material', '删除永久素材', 'media_id'),
  material_image: row(
    'F',
    '/cgi-bin/material/add_material',
    '上传永久图片或封面素材，返回media_id',
    'local_file',
  ),
  article_image: row(
    'F',
    '/cgi-bin/media/uploadimg',
    '上传公众号正文图片，返回正文可用的图片URL',
    'local_file',
  ),
  temporary_image: row(
    'F',
    '/cgi-bin/media/upload',
    '上传临时图片素材，返回media_id',
    'local_file',
  ),
  draft_count: row('R', '/cgi-bin/draft/count', '查看草稿数量'),
  draft_add: row(
    'W',
    '/cgi-bin/draft/add',
    '新增单篇或多篇图文草稿，articles各项含title、content正文HTML、thumb_media_id，正文图片用article_image返回的URL',
    'articles[]',
  ),
  draft_delete: row('W', '/cgi-bin/draft/delete', '删除指定草稿', 'media_id'),
  publish_draft: row(
    'W',
    '/cgi-bin/freepublish/submit',
    '发表现有草稿，非群发，保存返回的publish_id',
    'media_id',
  ),
  publication_status: row(
    'Q',
    '/cgi-bin/freepublish/get',
    '查看发表任务的结果，publish_id由publish_draft返回',
    'publish_id',
  ),
  article_delete: row(
    'W',
    '/cgi-bin/freepublish/delete',
    '删除已发布图文，index从1开始，省略删除整组',
    'article_id ?index#',
  ),
  mass_status: row(
    'Q',
    '/cgi-bin/message/mass/get',
    '查看群发任务的状态，msg_id由群发操作返回',
    'msg_id',
  ),
  mass_delete: row(
    'W',
    '/cgi-bin/message/mass/delete',
    '撤销群发，指定文章用article_idx',
    'msg_id ?article_idx#',
  ),
  mass_speed: row('Q', '/cgi-bin/message/mass/speed/get', '查看群发速度'),
  mass_speed_set: row('W', '/cgi-bin/message/mass/speed/set', '调整群发速度', 'speed#'),
  mass_by_tag: row(
    'W',
    '/cgi-bin/message/mass/sendall',
    '按标签群发给粉丝，filter传is_to_all=false及tag_id，须明确授权',
    'filter{} msgtype ?mpnews{} ?text{} ?voice{} ?images{} ?mpvideo{} ?wxcard{} ?send_ignore_reprint# ?clientmsgid',
  ),
  mass_by_users: row(
    'W',
    '/cgi-bin/message/mass/send',
    '按指定粉丝OpenID列表群发，须明确授权',
    'touser[] msgtype ?mpnews{} ?text{} ?voice{} ?images{} ?mpvideo{} ?wxcard{} ?send_ignore_reprint# ?clientmsgid',
  ),
  comments_list: row(
    'Q',
    '/cgi-bin/comment/list',
    '列出文章留言，msg_data_id为群发返回的文章编号，type为0全部、1普通、2精选，count小于50',
    'msg_data_id# index# begin# count# type#',
  ),
  comments_open: row('W', '/cgi-bin/comment/open', '打开文章留言', 'msg_data_id# index#'),
  comments_close: row('W', '/cgi-bin/comment/close', '关闭文章留言', 'msg_data_id# index#'),
  comment_feature: row(
    'W',
    '/cgi-bin/comment/markelect',
    '将留言设为精选',
    'msg_data_id# index# user_comment_id#',
  ),
  comment_unfeature: row(
    'W',
    '/cgi-bin/comment/unmarkelect',
    '取消精选留言',
    'msg_data_id# index# user_comment_id#',
  ),
  comment_delete: row(
    'W',
    '/cgi-bin/comment/delete',
    '删除指定留言',
    'msg_data_id# index# user_comment_id#',
  ),
  comment_reply: row(
    'W',
    '/cgi-bin/comment/reply/add',
    '回复指定文章留言',
    'msg_data_id# index# user_comment_id# content',
  ),
  comment_reply_delete: row(
    'W',
    '/cgi-bin/comment/reply/delete',
    '删除留言回复',
    'msg_data_id# index# user_comment_id#',
  ),
  template_industry: row('R', '/cgi-bin/template/get_industry', '查看模板消息的所属行业'),
  template_set_industry: row(
    'W',
    '/cgi-bin/template/api_set_industry',
    '修改模板消息行业',
    'industry_id1 industry_id2',
  ),
  template_list: row('R', '/cgi-bin/template/get_all_private_template', '列出模板消息的模板'),
  template_add: row(
    'W',
    '/cgi-bin/template/api_add_template',
    '按模板短编号添加消息模板',
    'template_id_short ?keyword_name_list[]',
  ),
  template_delete: row(
    'W',
    '/cgi-bin/template/del_private_template',
    '删除消息模板',
    'template_id',
  ),
  template_send: row(
    'W',
    '/cgi-bin/message/template/send',
    '按授权业务场景向指定粉丝发送模板通知，禁止营销群发',
    'touser template_id data{} ?url ?miniprogram{} ?client_msg_id',
  ),
  subscribe_categories: row(
    'R',
    '/wxaapi/newtmpl/getcategory',
    '查看公众号类目，供选择订阅通知模板',
  ),
  subscribe_titles: row(
    'R',
    '/wxaapi/newtmpl/getpubtemplatetitles',
    '列出类目下的公共订阅模板，ids为逗号分隔的类目编号，limit最多30',
    'ids start# limit#',
  ),
  subscribe_keywords: row(
    'R',
    '/wxaapi/newtmpl/getpubtemplatekeywords',
    '查看公共订阅模板的关键词，tid为模板标题编号',
    'tid',
  ),
  subscribe_list: row('R', '/wxaapi/newtmpl/gettemplate', '列出已添加的订阅通知模板'),
  subscribe_send: row(
    'W',
    '/cgi-bin/message/subscribe/bizsend',
    '向已订阅用户发送订阅通知，需用户已许可',
    'touser template_id data{} ?page ?miniprogram{}',
  ),
  qrcode_create: row(
    'W',
    '/cgi-bin/qrcode/create',
    '生成带场景参数的临时或永久二维码，action_info含scene',
    'action_name action_info{} ?expire_seconds#',
  ),
  user_growth: row('Q', '/datacube/getusersummary', '查看粉丝增减，最多7天', 'begin_date end_date'),
  user_total: row(
    'Q',
    '/datacube/getusercumulate',
    '查看累计粉丝数，最多7天',
    'begin_date end_date',
  ),
  article_reads: row(
    'Q',
    '/datacube/getarticleread',
    '查看图文每日阅读数据',
    'begin_date end_date',
  ),
  article_shares: row('Q', '/datacube/getarticleshare', '查看图文转发数据', 'begin_date end_date'),
  article_summary: row('Q', '/datacube/getbizsummary', '查看图文数据概况', 'begin_date end_date'),
  article_detail: row(
    'Q',
    '/datacube/getarticletotaldetail',
    '查看发表内容的逐篇详细数据，一次1天',
    'begin_date end_date',
  ),
  message_stats: row(
    'Q',
    '/datacube/getupstreammsg',
    '查看收到的消息数据，最多7天',
    'begin_date end_date',
  ),
  message_hours: row(
    'Q',
    '/datacube/getupstreammsghour',
    '查看收到的消息分时数据，一次1天',
    'begin_date end_date',
  ),
  message_week: row(
    'Q',
    '/datacube/getupstreammsgweek',
    '查看收到的消息周数据，最多30天',
    'begin_date end_date',
  ),
  message_month: row(
    'Q',
    '/datacube/getupstreammsgmonth',
    '查看收到的消息月数据，最多30天',
    'begin_date end_date',
  ),
  message_distribution: row(
    'Q',
    '/datacube/getupstreammsgdist',
    '查看消息数量分布，最多15天',
    'begin_date end_date',
  ),
  message_distribution_week: row(
    'Q',
    '/datacube/getupstreammsgdistweek',
    '查看消息数量分布周数据，最多30天',
    'begin_date end_date',
  ),
  message_distribution_month: row(
    'Q',
    '/datacube/getupstreammsgdistmonth',
    '查看消息数量分布月数据，最多30天',
    'begin_date end_date',
  ),
  api_stats: row(
    'Q',
    '/datacube/getinterfacesummary',
    '查看接口调用数据，最多30天',
    'begin_date end_date',
  ),
  api_hours: row(
    'Q',
    '/datacube/getinterfacesummaryhour',
    '查看接口调用分时数据，一次1天',
    'begin_date end_date',
  ),
  quota_get: row(
    'Q',
    '/cgi-bin/openapi/quota/get',
    '查看某个接口的每日调用额度，cgi_path如/cgi-bin/draft/add',
    'cgi_path',
  ),
  rid_get: row('Q', '/cgi-bin/openapi/rid/get', '按rid查看一次失败请求的详情', 'rid'),
  callback_ips: row('R', '/cgi-bin/getcallbackip', '列出微信回调服务器的IP'),
  api_ips: row('R', '/cgi-bin/get_api_domain_ip', '列出微信接口服务器的IP'),
  network_check: row(
    'Q',
    '/cgi-bin/callback/check',
    '检测回调网络，action为dns、ping或all，check_operator为CHINANET、UNICOM、CAP或DEFAULT',
    'action check_operator',
  ),
  subscribe_add: row(
    'W',
    '/wxaapi/newtmpl/addtemplate',
    '添加订阅通知模板',
    'tid kidList[] ?sceneDesc',
  ),
  subscribe_delete: row('W', '/wxaapi/newtmpl/deltemplate', '删除订阅通知模板', 'priTmplId'),
};

/** The agent's WeCom tools, all of which read. `fields` as above. */
export const wecomTools = {
  read_wecom_document: { description: '读取企业微信文档的正文', fields: ['doc_id'] },
  wecom_sheet: {
    description: '读取企业微信智能表格的记录，每次50条，start为起始位置',
    fields: ['doc_id', 'sheet_id', '?start#'],
  },
  wecom_drive: {
    description: '列出企业微信微盘空间或文件夹中的文件，每次50个，user为有权限的成员账号',
    fields: ['space', 'user', '?folder', '?start#'],
  },
  wecom_file: { description: '读取8 MiB以内的企业微信微盘文件', fields: ['user', 'file'] },
} as const;
