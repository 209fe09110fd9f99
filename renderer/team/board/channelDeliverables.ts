/*
 * Lists the channels that the weekly plan draws as cards and as progress rows, both in the order
 * given here.
 */
import { Clapperboard, type LucideIcon, Newspaper, NotebookPen } from 'lucide-react';
import type { ExpertRoleKey } from '../../../shared/expertRoles.ts';

interface ChannelDeliverable {
  /**
   * Ties a channel to its tasks and is the React key of its card and row, so no two entries may
   * share a role.
   */
  readonly role: ExpertRoleKey;
  readonly name: string;
  readonly format: string;
  readonly label: string;
  readonly cover: string;
  readonly icon: LucideIcon;
}

/** What a week makes for each channel. */
export const channelDeliverables: readonly ChannelDeliverable[] = [
  {
    role: 'xiaohongshu',
    name: '小红书',
    format: '图文笔记',
    label: '笔记创作',
    cover: '把日常写成故事',
    icon: NotebookPen,
  },
  {
    role: 'wechat',
    name: '公众号',
    format: '公众号文章',
    label: '图文编辑',
    cover: '为一个主题写深一点',
    icon: Newspaper,
  },
  {
    role: 'douyin',
    name: '抖音',
    format: '短视频脚本',
    label: '短视频策划',
    cover: '让第一帧留住观众',
    icon: Clapperboard,
  },
];
