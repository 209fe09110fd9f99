/*
 * Checks which items extendMenu adds to a menu, in which order and in which language. Each test
 * builds a small platform menu, lets extendMenu change it in place, and compares the visible
 * labels as plain strings. The platform is passed in as an argument, so one run covers several
 * systems, while language and version come from stubbed environment variables.
 */
import { Menu, type MenuItemConstructorOptions } from 'electron';
import { expect, test, vi } from 'vitest';
import { defaultKeyboardShortcuts } from '../../shared/settings.ts';
import { extendMenu } from './applicationMenu.ts';

const emptyMac: MenuItemConstructorOptions[] = [
  { label: 'Orvane', submenu: [{ label: 'About Orvane' }, { label: 'Quit' }] },
  { label: 'File', submenu: [{ label: 'Close Window' }] },
  { label: 'Edit', submenu: [{ label: 'Select All' }, { label: 'Speech' }] },
  { label: 'View', submenu: [{ label: 'Reload' }] },
  { label: 'Window', submenu: [{ label: 'Minimize' }, { role: 'zoom' }] },
  { label: 'Help', submenu: [] },
];
const emptyElsewhere = emptyMac
  .slice(1)
  .map((menu) => (menu.label === 'File' ? { ...menu, submenu: [{ label: 'Exit' }] } : menu));

/**
 * Writes each visible item as one string, with '-' for a separator and a submenu after a colon.
 * Hidden items are dropped, so the replaced zoom item and the macOS-only find item show up only
 * where a user would see them.
 */
function labelsOf(menu: Menu): string[] {
  return menu.items
    .filter(({ visible }) => visible)
    .flatMap(({ type, label, submenu }) => {
      const own = type === 'separator' ? '-' : label;
      return submenu ? [`${own}: ${labelsOf(submenu).join(' | ')}`] : [own];
    });
}

function build(template: MenuItemConstructorOptions[], platform: NodeJS.Platform, more = {}) {
  const menu = Menu.buildFromTemplate(template);
  const shortcuts = { ...defaultKeyboardShortcuts, ...more };
  extendMenu(menu, { platform, shortcuts, recent: ['/home/报告'] });
  return labelsOf(menu);
}

test('the menus of each system, in English', () => {
  vi.stubEnv('NIMBREL_LOCALE', 'en');
  vi.stubEnv('NIMBREL_VERSION', '1.2.3');
  expect(build(emptyElsewhere, 'win32')).toEqual([
    'File: New Chat | New Chat Window | Open Directory... | Recent Directories: /home/报告 | - | ' +
      'Settings | - | Exit | Focus Orvane Window | Quick Launcher',
    'Edit: Select All | Find: Find… | Find Next | Find Previous | Speech',
    'View: Reload | - | Toggle Navigation',
    'Window: Minimize | Zoom | Always on Top',
    'Help: About Orvane: Version 1.2.3',
  ]);
  expect(build(emptyMac, 'darwin').slice(0, 3)).toEqual([
    'Orvane: About Orvane | - | Settings | - | Quit',
    'File: New Chat | New Chat Window | Open Directory... | Recent Directories: /home/报告 | - | ' +
      'Close Window | Focus Orvane Window | Quick Launcher',
    'Edit: Select All | Find: Find… | Find Next | Find Previous | Use Selection for Find | Speech',
  ]);
});

test('an action without a key has no item, and the labels follow the language', () => {
  vi.stubEnv('NIMBREL_LOCALE', 'zh_CN');
  // Both the empty string and null count as having no key. The settings separator stays even
  // without its item, which gives the two dashes in a row below.
  const none = { newChat: '', settings: null, alwaysOnTop: '', toggleNavigation: '' };
  const menus = build(emptyElsewhere.slice(0, 3), 'linux', none);
  expect(menus[0]).toBe(
    '文件: 新建聊天窗口 | 打开目录… | 最近的目录: /home/报告 | - | - | 退出 | 聚焦 Orvane 窗口 | 快速启动器',
  );
  // Window and Help are both missing from the template. Window is added at the end first, then
  // Help goes in before the last menu, so Help comes out ahead of Window.
  expect(menus.slice(2)).toEqual(['视图: 重新加载', '帮助: 关于 Orvane: Version 1.2.3', '窗口: ']);
});
