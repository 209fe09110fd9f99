/** Keeps tasks that only this computer can carry out away from the cloud. */

const cloudHostingFields = new Set([
  'title',
  'brief',
  'model',
  'roles',
  'scheduledAt',
  'projectIds',
  'assignments',
  'autoReview',
  'quoteId',
  'maxPoints',
]);

/**
 * The path check and one of the rules both return this label.
 */
const LOCAL_FILES = '本机文件';
/**
 * checkCloudHostingRequest compares with this label to choose its answer, so the rule has to use
 * the same constant.
 */
const WECOM_ARCHIVE = '企微存档';

const localPath = /[a-z]:[\\/](?!\/)|file:\/\/|\/(?:Users|home|mnt|Volumes)\/|\\\\[^\\\s]+\\/i;
/**
 * NFKC has already turned the full-width forms of ! ? , and ; into these signs; 。 stays as it is.
 */
const sentenceEnd = /[。!?,;\r\n]/;
/**
 * Anchored at the start, so it excuses one sentence only, and the next is judged afresh.
 */
const negation = /^请?(?:不需要|不允许|无需|不要|禁止|不必|不得)/;

/** The first rule that fits a sentence names it. */
const rules: [label: string, ...patterns: RegExp[]][] = [
  [
    '本机客户端',
    /(?:打开|控制|登录|启动|点击|操作)(?:我的)?(?:微信|企业微信|企微|QQ)(?:客户端|电脑版|页面|窗口|$)/,
    /(?:在|通过|用)(?:我的)?(?:电脑|个人微信|微信客户端|微信电脑版).{0,10}(?:执行|查看|采集|操作|点击|读取|发送|回复)/,
    /(?:查看|读取|提取|整理|分析|收集|监控).{0,6}微信[里上中].{0,10}(?:消息|信息|聊天|客户|记录)/,
  ],
  [
    '发送或发布操作',
    /(?:自动|定时|帮我|直接)(?:发送消息|发微信|发布文章|发布视频|发布笔记|发朋友圈|发邮件)/,
    /(?:发送|回复)[给到].{0,6}(?:好友|微信|群聊|客户|同事|工作群)/,
  ],
  [
    WECOM_ARCHIVE,
    /(?:读取|拉取|查询|获取|同步|抓取|监听|监控|收集|采集|导出|查看).{0,12}(?:企业微信|企微)的?(?:会话|聊天|消息|群聊|存档)/,
    /(?:企业微信|企微).{0,8}(?:同步|拉取|读取|监控)(?:群聊|消息|会话|聊天记录)/,
  ],
  [
    '本机浏览器或应用',
    /(?:打开|操作|启动|调用|控制|使用|登录|通过|用).{0,8}(?:本机|本地|电脑端|桌面端|客户端|浏览器|Chrome|Edge|Playwright|微信电脑版)/i,
    /(?:浏览器|Playwright).{0,8}(?:打开|访问|登录|抓取|采集|点击|自动化)/i,
  ],
  [
    LOCAL_FILES,
    /(?:读取|整理|打开|写入|保存到|保存至|移动|删除|遍历|扫描|修改|检查|访问|上传|下载到|查看|导出到).{0,10}(?:本机|本地|电脑|我的桌面|桌面文件|桌面上|文件夹|下载目录|[a-z]盘)/i,
    /(?:本地|本机|电脑上).{0,5}(?:读取|浏览|操作|打开|保存|复制|移动|写入)/,
  ],
  [
    '个人微信或客户端',
    /(?:读取|操作|查看|抓取|监控|监听|回复|打开|登录|发送|提取|收集|拉取|接收|检查).{0,8}(?:个人微信|微信的?(?:客户端|消息|聊天|信息|群|好友|记录|未读))/,
    /(?:个人微信|微信群|微信里).{0,6}(?:读取|发送|自动回复|监控|提取)/,
  ],
  [
    '渠道操作',
    /(?:登录|采集|抓取|爬取|自动发布到|发布到|发布至|自动回复|自动发送).{0,6}(?:小红书|抖音|微信公众号|公众号|微信好友|微博)/,
    /(?:小红书|抖音|公众号).{0,6}(?:自动发布|自动登录|抓取数据|采集数据)/,
  ],
];

/** What a text needs of this computer; "" when it needs nothing. */
export function classifyLocalOnlyRequest(text: string): string {
  // Blanks go so that "d 盘" fits [a-z]盘; line breaks stay, since they end sentences.
  const plain = text.normalize('NFKC').replace(/[ \t]/g, '');
  // Looks at the whole text before any negation counts, so 请不要读取 D:\资料 still gets this label.
  if (localPath.test(plain)) return LOCAL_FILES;
  for (const sentence of plain.split(sentenceEnd)) {
    if (negation.test(sentence)) continue;
    const rule = rules.find(([, ...patterns]) => patterns.some((one) => one.test(sentence)));
    if (rule) return rule[0];
  }
  return '';
}

/** Why the cloud cannot host this task; "" when it can. */
export function checkCloudHostingRequest(data: Record<string, unknown>): string {
  // A single key outside the list refuses the task before its texts are looked at.
  if (Object.keys(data).some((key) => !cloudHostingFields.has(key))) {
    return '云端托管仅接受文字需求、岗位分工和知识库项目，不支持本机工具或附件路径。';
  }
  const { title, brief, assignments } = data;
  const duties = typeof assignments === 'object' && assignments ? Object.values(assignments) : [];
  // Title, brief and duties are judged in this order, and the first label found wins; values that
  // are not text count as needing nothing.
  const label = [title, brief, ...duties]
    .map((text: unknown) => (typeof text === 'string' ? classifyLocalOnlyRequest(text) : ''))
    .find(Boolean);
  if (!label) return '';
  if (label === WECOM_ARCHIVE) {
    return '请先在任务中心配置企业微信会话存档。云端文稿任务不能直接读取企微消息。';
  }
  return `这项需求涉及${label}。请用本机 Agent 执行，或先完成采集，再仅提交需要分析的文字。`;
}
