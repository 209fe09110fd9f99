/*
 * Gives each tool call status its label, icon and text colour for the step views.
 */
import {
  Ban,
  Check,
  CircleQuestionMark,
  Hourglass,
  LoaderCircle,
  type LucideIcon,
  X,
} from 'lucide-react';
import type { ToolCallStatus } from '../../agent/activity/toolActivity.ts';

interface StepStatusLook {
  readonly label: string;
  readonly icon: LucideIcon;
  readonly className: string;
}

/**
 * The `Record` over `ToolCallStatus` makes the type checker ask for an entry when a status is
 * added. Only `running` spins, through its class name.
 */
export const stepStatusIcons: Readonly<Record<ToolCallStatus, StepStatusLook>> = {
  success: { label: '已完成', icon: Check, className: 'text-text-success' },
  running: { label: '正在执行', icon: LoaderCircle, className: 'text-text-info animate-spin' },
  error: { label: '失败', icon: X, className: 'text-text-danger' },
  unknown: { label: '未收到结果', icon: CircleQuestionMark, className: 'text-text-warning' },
  cancelled: { label: '已取消', icon: Ban, className: 'text-text-tertiary' },
  pending: { label: '等待审批', icon: Hourglass, className: 'text-text-warning' },
};
