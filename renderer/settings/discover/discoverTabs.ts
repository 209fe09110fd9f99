import { Blocks, LayoutGrid, type LucideIcon, Plug, UsersRound } from 'lucide-react';

export type DiscoverTabId = 'experts' | 'skills' | 'connectors' | 'apps';

interface DiscoverTab {
  readonly id: DiscoverTabId;
  readonly label: string;
  readonly icon: LucideIcon;
}

/** Also marks a connector that is connected. */
export const ConnectorIcon = Plug;

export const discoverTabs: readonly [DiscoverTab, ...DiscoverTab[]] = [
  { id: 'experts', label: '专家', icon: UsersRound },
  { id: 'skills', label: '技能', icon: Blocks },
  { id: 'connectors', label: '连接器', icon: ConnectorIcon },
  { id: 'apps', label: '应用', icon: LayoutGrid },
];
