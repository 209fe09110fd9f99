/*
 * Describes a task that can be begun from an empty screen and lists the eight that TaskStarters
 * shows when its caller names none.
 */
import {
  ChartColumn,
  CodeXml,
  FileText,
  Image,
  Landmark,
  type LucideIcon,
  Palette,
  Presentation,
  Telescope,
} from 'lucide-react';

export interface TaskStarter {
  /**
   * Serves as the button's text, its tooltip and its React key, so it must be unique within a
   * list.
   */
  readonly label: string;
  /** The beginning of the message. */
  readonly prompt: string;
  /** The extension without which the task cannot be done. */
  readonly extension?: string;
  readonly icon?: LucideIcon;
}

/**
 * The buttons follow this order. Each prompt ends in a colon, so that the user's own words can
 * come right after it. TaskStarters draws a starter without looking at its extension; a caller to
 * whom that matters has to filter the list.
 */
export const defaultTaskStarters: readonly TaskStarter[] = [
  { label: '创建文档', prompt: '帮我起草一份办公文档：', icon: FileText },
  { label: '分析数据', prompt: '帮我分析这份数据，提炼主要发现：', icon: ChartColumn },
  {
    label: '代码开发',
    prompt: '请先了解当前项目的结构，再帮我实现并测试这个需求：',
    icon: CodeXml,
  },
  {
    label: '设计创意',
    prompt: '请给出三种不同的视觉创意方向，说明构图、配色和设计思路。需求是：',
    icon: Palette,
  },
  {
    label: '生图生视频',
    prompt: '帮我生成图片或视频，请先确认创作类型、画面比例、生成工具和费用。画面描述：',
    icon: Image,
  },
  {
    label: '金融服务',
    prompt: '请根据我提供的金融资料，核对关键数据，列明假设和风险：',
    icon: Landmark,
  },
  {
    label: '制作PPT',
    prompt: '帮我制作一份演示文稿，主题是：',
    extension: 'orvane-office',
    icon: Presentation,
  },
  {
    label: '深度研究',
    prompt: '帮我研究这个问题并整理结论：',
    extension: 'orvane-search',
    icon: Telescope,
  },
];
