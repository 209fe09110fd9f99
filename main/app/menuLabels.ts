/*
 * Translates menu labels into Simplified Chinese and tells from a language tag whether that is the
 * language in use. The English label itself is the key, so a label without an entry simply stays
 * English. `isSimplifiedChinese` also serves other dialogs that choose their texts by language.
 */
import { effectiveLocale } from '../settings/settings.ts';

/** Keyed by the labels that the menus carry, those of the platform's own menu included. */
const menuLabelsZh = new Map([
  ['File', '文件'],
  ['Edit', '编辑'],
  ['View', '视图'],
  ['Window', '窗口'],
  ['Help', '帮助'],
  ['Add to dictionary', '添加到词典'],
  ['Cut', '剪切'],
  ['Copy', '复制'],
  ['Paste', '粘贴'],
  ['New Window', '新建窗口'],
  ['Save File', '保存文件'],
  ['Settings', '设置'],
  ['Find…', '查找…'],
  ['Find Next', '查找下一个'],
  ['Find Previous', '查找上一个'],
  ['Use Selection for Find', '用所选内容查找'],
  ['Find', '查找'],
  ['New Chat', '新建聊天'],
  ['New Chat Window', '新建聊天窗口'],
  ['Open Directory...', '打开目录…'],
  ['Recent Directories', '最近的目录'],
  ['Focus Orvane Window', '聚焦 Orvane 窗口'],
  ['Quick Launcher', '快速启动器'],
  ['Always on Top', '窗口置顶'],
  ['Toggle Navigation', '切换导航'],
  ['About Orvane', '关于 Orvane'],
  ['Undo', '撤销'],
  ['Redo', '重做'],
  ['Select All', '全选'],
  ['Delete', '删除'],
  ['Speech', '语音'],
  ['Reload', '重新加载'],
  ['Force Reload', '强制重新加载'],
  ['Toggle Developer Tools', '切换开发者工具'],
  ['Actual Size', '实际大小'],
  ['Reset Zoom', '重置缩放'],
  ['Zoom In', '放大'],
  ['Zoom Out', '缩小'],
  ['Toggle Full Screen', '切换全屏'],
  ['Toggle Fullscreen', '切换全屏'],
  ['Minimize', '最小化'],
  ['Close', '关闭'],
  ['Close Window', '关闭窗口'],
  ['Quit', '退出'],
  ['Exit', '退出'],
  ['Bring All to Front', '全部置于最前'],
  ['Emoji & Symbols', '表情符号'],
  ['Start Dictation…', '开始听写…'],
  ['Hide Nimbrel', '隐藏 Nimbrel'],
  ['Hide Orvane', '隐藏 Orvane'],
  ['Quit Orvane', '退出 Orvane'],
  ['Zoom', '缩放'],
  ['Paste and Match Style', '粘贴并匹配样式'],
  ['Substitutions', '替换'],
  ['Show Substitutions', '显示替换'],
  ['Smart Quotes', '智能引号'],
  ['Smart Dashes', '智能破折号'],
  ['Text Replacement', '文本替换'],
  ['Start Speaking', '开始朗读'],
  ['Stop Speaking', '停止朗读'],
  ['Hide Others', '隐藏其他'],
  ['Show All', '全部显示'],
  ['Services', '服务'],
  ['Show Window', '显示窗口'],
  ['Update Available...', '有可用更新…'],
  ['Update Available', '有可用更新'],
]);

/** Simplified Chinese, by a language tag in any spelling. */
export function isSimplifiedChinese(locale: string): boolean {
  const tag = locale.replaceAll('_', '-').toLowerCase();
  // A bare `zh` counts as simplified, and the script goes before the region: `zh-Hans-HK` passes,
  // while `zh-Hant` and `zh_TW` do not. The first pattern wants a hyphen or the end after `zh`,
  // which keeps out longer codes such as `zho`.
  return /^zh(-|$)/.test(tag) && !/^zh-(hant|tw|hk|mo)\b/.test(tag);
}

/**
 * The match is exact, dots included: `Find…` and `Find` are separate entries, so a label changed
 * in a menu must be changed in the map too.
 */
export function translateMenuLabel(label: string): string {
  // The locale is read at each call, so labels already built keep their language until they are
  // translated anew.
  if (!isSimplifiedChinese(effectiveLocale() ?? 'en')) return label;
  return menuLabelsZh.get(label) ?? label;
}
