/*
 * Defines the tabs for discovery with their labels and icons.
 */
import type { LucideIcon } from 'lucide-react';
import { kindIcons } from '../../shell/kindIcons.ts';

export type DiscoverTabId = 'experts' | 'skills' | 'connectors' | 'apps';

interface DiscoverTab {
  readonly id: DiscoverTabId;
  readonly label: string;
  readonly icon: LucideIcon;
}

/**
 * The tuple type demands at least one entry, so `discoverTabs[0]` is known to exist without a
 * check.
 */
export const discoverTabs: readonly [DiscoverTab, ...DiscoverTab[]] = [
  { id: 'experts', label: '专家', icon: kindIcons.expert },
  { id: 'skills', label: '技能', icon: kindIcons.skill },
  { id: 'connectors', label: '连接器', icon: kindIcons.connector },
  { id: 'apps', label: '应用', icon: kindIcons.app },
];
