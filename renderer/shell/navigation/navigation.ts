import { History, type LucideIcon, SquarePen } from 'lucide-react';
import type { IntlShape } from 'react-intl';
import { defineMessages } from '../i18n.ts';
import { kindIcons } from '../kindIcons.ts';

interface NavigationItem {
  id: string;
  path: string;
  /** Shown where the messages have no text for the id. */
  label: string;
  icon: LucideIcon;
}

export const navigationItems: readonly NavigationItem[] = [
  { id: 'home', path: '/', label: 'New Chat', icon: SquarePen },
  { id: 'skills', path: '/skills', label: 'Skills', icon: kindIcons.skill },
  { id: 'apps', path: '/apps', label: 'Apps', icon: kindIcons.app },
  { id: 'scheduler', path: '/schedules', label: '定时计划', icon: kindIcons.schedule },
  { id: 'library', path: '/library', label: '资料库', icon: kindIcons.library },
  { id: 'sessions', path: '/sessions', label: 'Session History', icon: History },
];

const labels = defineMessages({
  home: { id: 'navigation.itemHome', defaultMessage: 'New Chat' },
  skills: { id: 'navigation.itemSkills', defaultMessage: 'Skills' },
  apps: { id: 'navigation.itemApps', defaultMessage: 'Apps' },
  scheduler: { id: 'navigation.itemScheduler', defaultMessage: 'Scheduler' },
  sessions: { id: 'navigation.itemSessions', defaultMessage: 'Session History' },
  settings: { id: 'navigation.itemSettings', defaultMessage: 'Settings' },
  recipes: { id: 'navigation.itemRecipes', defaultMessage: 'Workflows' },
  extensions: { id: 'navigation.itemExtensions', defaultMessage: 'Extensions' },
});

export function navigationItemLabel(
  item: Pick<NavigationItem, 'id' | 'label'>,
  { formatMessage }: Pick<IntlShape, 'formatMessage'>,
): string {
  const message = new Map(Object.entries(labels)).get(item.id);
  return message ? formatMessage(message) : item.label;
}

/** Which sessions the sidebar lists. */
export const sessionFilterLabels = {
  all: '全部会话',
  pinned: '已置顶',
  today: '今天',
  week: '近 7 天',
} as const;
export type SessionFilter = keyof typeof sessionFilterLabels;
