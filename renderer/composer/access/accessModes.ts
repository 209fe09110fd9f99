import { LockOpen, type LucideIcon, ShieldCheck } from 'lucide-react';
import type { SessionMode } from '../../agent/session/sessions.ts';

interface AccessModeRow {
  readonly id: SessionMode;
  readonly label: string;
  readonly hint: string;
  readonly icon: LucideIcon;
}

const review: AccessModeRow = {
  id: 'approve',
  label: '访问审核',
  hint: '按已有规则审批工具调用。',
  icon: ShieldCheck,
};

/** What stands in the menu; with none of them chosen the agent asks before it acts. */
export const chosenAccessModes: readonly AccessModeRow[] = [
  {
    id: 'smart_approve',
    label: '智能审核',
    hint: '自动处理低风险请求，敏感操作需确认。',
    icon: ShieldCheck,
  },
  {
    id: 'auto',
    label: '允许完全访问',
    hint: '本机新会话沿用此选择，关闭后恢复访问审核。',
    icon: LockOpen,
  },
];

export const describeAccessMode = (mode: SessionMode): AccessModeRow =>
  chosenAccessModes.find(({ id }) => id === mode) ?? review;
