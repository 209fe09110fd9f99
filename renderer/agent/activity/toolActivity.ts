import { showHiddenCharacters } from '../../../shared/hiddenCharacters.ts';
import { ownExtensionNames } from '../../../shared/ownExtensions.ts';
import { isSecretField, MASK, redactPath, redactSecrets } from '../../../shared/secretPatterns.ts';
import type { JsonObject, ToolResponsePart } from '../message.ts';

export type ToolCallStatus = 'running' | 'pending' | 'success' | 'error' | 'cancelled' | 'unknown';

/** One line that tells what a tool call does. At most one of the flags is true. */
export interface ToolActivity {
  readonly label: string;
  readonly command: boolean;
  readonly delegated: boolean;
  readonly read: boolean;
  readonly edit: boolean;
}

type ToolCategory = 'command' | 'edit' | 'read' | 'delegated' | 'other';

const DETAIL_LIMIT = 110;

const CATEGORIES: ReadonlyMap<string, ToolCategory> = new Map(
  Object.entries({
    command: [
      'shell_command',
      'shell',
      'run_command',
      'execute_command',
      'exec_command',
      'terminal',
    ],
    edit: [
      'write',
      'edit',
      'create_file',
      'update_file',
      'write_file',
      'edit_file',
      'apply_patch',
      'replace_text',
      'set_cells',
      'insert_rows',
      'remove_rows',
    ],
    read: ['read', 'read_file', 'search_files', 'read_document'],
    delegated: ['delegate', 'spawn_agent', 'subagent', 'run_subagent'],
  } satisfies Partial<Record<ToolCategory, string[]>>).flatMap(([category, names]) =>
    names.map((name) => [name, category as ToolCategory] as const),
  ),
);

/** The texts of a category for: not known, running, done, failed. */
const ACTIONS = {
  command: ['运行命令', '正在运行', '已运行', '命令执行失败'],
  edit: ['编辑文件', '正在编辑', '已编辑', '编辑失败'],
  read: ['读取文件', '正在读取', '已读取', '读取失败'],
} as const;

const STATUS_INDEX = {
  unknown: 0,
  cancelled: 0,
  pending: 0,
  running: 1,
  success: 2,
  error: 3,
} as const;

const LABELS: ReadonlyMap<string, string> = new Map([
  ['load_skill', '加载技能'],
  ['show_chart', '绘制图表'],
  ['create_app', '创建应用'],
  ['update_app', '修改应用'],
  ['read_app', '查看应用'],
  ['delete_app', '删除应用'],
  ['navigate', '打开网页'],
  ['browser_navigate', '打开网页'],
  ['evaluate', '浏览器操作'],
  ['browser_evaluate', '浏览器操作'],
  ['run_code_unsafe', '浏览器执行代码'],
  ['browser_run_code_unsafe', '浏览器执行代码'],
  ['execute_javascript', '运行代码'],
  ['execute_typescript', '运行代码'],
  ['office_list_tools', '查询文档工具'],
  ['app_accounts', '查看应用连接'],
  ['app_search', '查找应用能力'],
  ['app_help', '查看操作参数'],
  ['app_read', '读取应用数据'],
  ['app_write', '执行应用操作'],
  ['office_tool_help', '查看文档操作参数'],
  ['office_write', '写入云文档'],
  ['office_read', '读取云文档'],
  ['wechat_list_articles', '查询公众号图文'],
  ['wechat_read_article', '读取公众号正文'],
  ['wechat_mass_history', '核对公众号群发统计'],
  ['wechat_receipts', '查询公众号提交回执'],
  ['wechat_read_draft', '读取公众号草稿'],
  ['wechat_create_draft', '保存公众号草稿'],
  ['wechat_preview_draft', '发送公众号预览'],
  ['office_open_link', '在右侧打开链接'],
  ['web_search', '联网搜索'],
  ['browser_click', '点击网页元素'],
  ['browser_snapshot', '读取网页'],
  ['fetch', '读取网页'],
  ['browser_type', '填写网页表单'],
  ['list_directory', '查看目录'],
  ['tree', '查看目录'],
  ['search', '搜索'],
  ['delete_file', '删除文件'],
  ['delete', '删除文件'],
  ['remove_file', '删除文件'],
  ['move_file', '移动文件'],
  ['screenshot', '截取屏幕'],
  ['browser_take_screenshot', '截取网页'],
  ['search_web', '搜索网页'],
  ['web_fetch', '读取网页'],
  ['generate_image', '生成图片'],
  ['browser_fill_form', '填写网页表单'],
  ['browser_select_option', '选择网页选项'],
  ['browser_press_key', '在网页中按键'],
  ['browser_hover', '指向网页元素'],
  ['browser_drag', '拖动网页元素'],
  ['browser_drop', '向网页拖放内容'],
  ['browser_file_upload', '向网页上传文件'],
  ['browser_handle_dialog', '回答网页对话框'],
  ['browser_find', '在网页中查找'],
  ['browser_wait_for', '等待网页'],
  ['browser_navigate_back', '返回上一页'],
  ['browser_tabs', '管理浏览器标签页'],
  ['browser_resize', '调整浏览器窗口'],
  ['browser_emulate_media', '切换网页显示方式'],
  ['browser_console_messages', '查看网页控制台'],
  ['browser_network_requests', '查看网页请求'],
  ['browser_network_request', '查看网页请求'],
  ['browser_close', '关闭浏览器'],
  ['desktop_screenshot', '截取屏幕'],
  ['desktop_windows', '查看窗口'],
  ['desktop_focus_window', '切换窗口'],
  ['desktop_move_mouse', '移动鼠标'],
  ['desktop_click', '点击屏幕'],
  ['desktop_scroll', '滚动屏幕'],
  ['desktop_type', '输入文字'],
  ['desktop_press_keys', '按键'],
  ['search_files', '搜索文件'],
  ['create_document', '生成 Word 文档'],
  ['create_workbook', '生成 Excel 表格'],
  ['create_presentation', '生成演示文稿'],
  ['insert_rows', '在表格中插入行'],
  ['remove_rows', '删除表格中的行'],
  ['arrange_pdf', '整理 PDF 页面'],
  ['read_guide', '查看使用指南'],
  ['library_list', '查看资料库'],
  ['library_read', '读取资料库文件'],
  ['enterprise_knowledge_list', '查看企业知识库'],
  ['enterprise_knowledge_read', '读取企业知识库'],
  ['enterprise_knowledge_edit', '修改企业知识库'],
  ['video_read', '查看视频'],
  ['drama_research', '查询影视库'],
  ['drama_check', '核对分镜'],
  ['update_list', '更新待办'],
  ['ask_user', '向你提问'],
  ['final_output', '提交结果'],
  ['remember', '记住信息'],
  ['recall', '查找记忆'],
  ['forget', '删除记忆'],
]);

/** The name without its extension prefix. */
export function toolShortName(name: string): string {
  const separator = name.lastIndexOf('__');
  return separator < 0 ? name : name.slice(separator + 2);
}

const SUB_RECIPE = 'subrecipe';

function ownerOf(name: string): string | undefined {
  const separator = name.lastIndexOf('__');
  return separator < 0 ? undefined : name.slice(0, separator);
}

/**
 * The short name of one of the application's own tools. That of any other is whole, or a stranger's
 * tool would get the title of the one whose name it took.
 */
export function ownToolName(name: string): string {
  const owner = ownerOf(name);
  const isOwn = owner === undefined || (owner !== SUB_RECIPE && ownExtensionNames.has(owner));
  return isOwn ? toolShortName(name) : name;
}

/** The server's and the tool's own name, for a tool that is not the application's. */
export function foreignToolTitle(name: string): string | undefined {
  const owner = ownerOf(name);
  if (owner === undefined || ownExtensionNames.has(owner)) return undefined;
  return showHiddenCharacters(`${owner} · ${toolShortName(name)}`, '');
}

/** What people call the tool; nothing for one of the application's own that has no title. */
export function toolLabel(name: string): string | undefined {
  return foreignToolTitle(name) ?? LABELS.get(ownToolName(name));
}

export function getToolCallStatus(
  response: ToolResponsePart | undefined,
  running: boolean,
  pending = false,
  cancelled = false,
): ToolCallStatus {
  const result = response?.toolResult;
  const reported = response?.metadata?.status;
  if (cancelled || result?.status === 'cancelled' || reported === 'cancelled') return 'cancelled';
  if (result?.status === 'error' || result?.value?.isError || reported === 'failed') return 'error';
  // Records from elsewhere may lack the content.
  if (Array.isArray(result?.value?.content)) return 'success';
  if (response) return 'unknown';
  if (pending) return 'pending';
  return running ? 'running' : 'unknown';
}

export function describeToolActivity(
  name: string,
  args: JsonObject,
  status: ToolCallStatus,
): ToolActivity {
  const shortName = ownToolName(name);
  const category = categoryOf(shortName, args);
  const value = detailValue(shortName, category, args);
  const isFile = (category === 'read' || category === 'edit') && value === pathValue(args);
  const redact = isFile ? redactPath : redactSecrets;
  const detail = detailText(value, redact);
  const title = category === 'delegated' ? '子代理' : (toolLabel(name) ?? titleOf(name));
  return {
    label: redact(labelOf(title, category, status, detail)),
    command: category === 'command',
    delegated: category === 'delegated',
    read: category === 'read',
    edit: category === 'edit',
  };
}

function categoryOf(shortName: string, args: JsonObject): ToolCategory {
  if (shortName === 'text_editor') return args['command'] === 'view' ? 'read' : 'edit';
  return CATEGORIES.get(shortName) ?? 'other';
}

const pathValue = (args: JsonObject) => args['path'] ?? args['file_path'] ?? args['filePath'];

function detailValue(shortName: string, category: ToolCategory, args: JsonObject): unknown {
  switch (category) {
    case 'command':
      return args['command'] ?? args['cmd'] ?? args['script'] ?? args['input'];
    case 'read':
    case 'edit':
      return pathValue(args) ?? args['pattern'] ?? args['query'];
    case 'delegated':
      return args['name'] ?? args['role'] ?? args['task_name'];
    case 'other':
      return (
        args['query'] ??
        args['url'] ??
        args['path'] ??
        args['skill_name'] ??
        (shortName === 'load_skill' ? args['name'] : undefined)
      );
  }
}

function detailText(value: unknown, redact: (text: string) => string): string {
  const isTextList = Array.isArray(value) && value.every((entry) => typeof entry === 'string');
  const text = isTextList ? value.join(' ') : value;
  if (typeof text !== 'string') return '';
  // Mask before cutting: half a secret would no longer look like one.
  const line = redact(text).replace(/\s+/g, ' ').trim();
  return line.length > DETAIL_LIMIT ? `${line.slice(0, DETAIL_LIMIT)}…` : line;
}

function labelOf(
  title: string,
  category: ToolCategory,
  status: ToolCallStatus,
  detail: string,
): string {
  if (category === 'delegated' && status === 'running') return `${detail || '子代理'} 开始工作`;
  if (category === 'delegated' && status === 'success') return `${detail || '子代理'} 已返回结果`;
  const action =
    category === 'delegated' || category === 'other'
      ? title + (status === 'error' ? '失败' : '')
      : ACTIONS[category][STATUS_INDEX[status]];
  return detail ? `${action} ${detail}` : action;
}

const titleOf = (name: string) => titleCase(toolShortName(name));

/** "show_forecast" is "Show Forecast". */
export function titleCase(name: string): string {
  return name
    .split('_')
    .map((word) => word.slice(0, 1).toUpperCase() + word.slice(1).toLowerCase())
    .join(' ');
}

export function redactToolValue(
  key: string,
  value: unknown,
  redact = redactSecrets,
  isSecret = isSecretField,
): string {
  if (isSecret(key)) return MASK;
  if (typeof value === 'string') return redact(value);
  const json = toJson(value, (entryKey, entry) => {
    if (isSecret(entryKey)) return MASK;
    // Inside the JSON text their quotes are escaped, which would hide a secret from the patterns.
    return typeof entry === 'string' ? redact(entry) : entry;
  });
  return redact(json);
}

function toJson(value: unknown, replacer: (key: string, value: unknown) => unknown): string {
  try {
    return JSON.stringify(value, replacer, 2) ?? '';
  } catch {
    return '';
  }
}
