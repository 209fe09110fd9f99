/** What people read in the place of technical names, by lower-case id. */

interface DisplayEntry {
  /**
   * Not unique across the tables: 网页搜索 is the title of the extension `orvane-search` and of the
   * skill `web-search`, so a title cannot stand in for an id.
   */
  title: string;
  description: string;
}

/**
 * An id must be in lower case before it is looked up, or its entry is not found. Separators count
 * as well: `code_execution` has an underscore, `orvane-search` a hyphen and `chatrecall` nothing.
 * The type promises an entry for every string, but an id that is not listed gives undefined at run
 * time, so a reader needs a fallback of its own.
 */
export const extensionDisplayNames: Readonly<Record<string, DisplayEntry>> = {
  developer: { title: '文件与命令', description: '读写文件并执行终端命令。' },
  computercontroller: { title: '办公文件', description: '读取和编辑 Word、Excel、PDF 文件。' },
  'orvane-browser': {
    title: 'Edge 控制',
    description: '在 Microsoft Edge 中打开网页并执行自动化任务。',
  },
  'orvane-browser-chrome': {
    title: 'Chrome 控制',
    description: '在 Google Chrome 中打开网页并执行自动化任务。',
  },
  'orvane-browser-qq': {
    title: 'QQ 浏览器控制',
    description: '在 QQ 浏览器中打开网页并执行自动化任务。',
  },
  'orvane-search': { title: '网页搜索', description: '在后台搜索最新网页并返回来源链接。' },
  'orvane-desktop': { title: '电脑控制', description: '查看 Windows 屏幕并操作窗口、鼠标和键盘。' },
  'orvane-knowledge': {
    title: '知识中心',
    description: '查询个人云资料或检索 Orvane 公共知识库。',
  },
  'orvane-channels': {
    title: '渠道应用',
    description: '在对话中使用本机已连接的飞书、腾讯文档和 WPS，管理已授权的公众号。',
  },
  'orvane-sorvel': {
    title: 'Sorvel',
    description: '查询Sorvel项目、模型和生成任务。提交前需要确认。',
  },
  'orvane-image': { title: '图片生成', description: '使用 Orvane 图片模型生成图片。' },
  'orvane-office': {
    title: '办公文档',
    description: '参考项目资料，生成可编辑的 PPT、Word 和 Excel。',
  },
  autovisualiser: { title: '数据可视化', description: '根据数据生成图表和交互界面。' },
  memory: { title: '偏好记忆', description: '记住你的偏好，并在后续任务中使用。' },
  tutorial: { title: '使用指南', description: '查看交互式教程和操作指南。' },
  analyze: { title: '代码分析', description: '分析目录、文件结构和符号调用关系。' },
  todo: { title: '任务清单', description: '记录并跟踪当前任务的步骤。' },
  apps: { title: '应用创建', description: '通过对话创建和管理独立窗口中的小应用。' },
  chatrecall: { title: '对话回顾', description: '搜索历史对话并读取会话摘要。' },
  extensionmanager: { title: '扩展管理', description: '查找、启用或停用扩展。' },
  scheduler: { title: '定时任务', description: '创建和管理定时执行的任务。' },
  summon: { title: '任务委派', description: '加载知识并把任务交给子智能体。' },
  summarize: { title: '文件摘要', description: '读取文件或目录并生成摘要。' },
  code_execution: { title: '代码模式', description: '通过代码调用扩展工具，减少上下文消耗。' },
  tom: { title: '常驻上下文', description: '在每轮对话中加入预设的上下文。' },
};

/**
 * Kept apart from the extensions, so that a skill and an extension with the same id could have
 * different texts. The same rules for lookups hold here.
 */
export const skillDisplayNames: Readonly<Record<string, DisplayEntry>> = {
  'web-search': { title: '网页搜索', description: '搜索公开网页，获取最新信息和来源链接。' },
  'nimbrel-doc-guide': {
    title: 'Orvane 使用指南',
    description: '查阅内置文档，了解配置、扩展、会话和模型。',
  },
};
