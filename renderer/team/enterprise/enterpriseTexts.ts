/*
 * Holds the wording shared by the enterprise screens: role names, history entries and amounts of
 * points.
 */
import type { EnterpriseHistoryEntry, EnterpriseRole } from '../../../shared/enterprise.ts';
import { parseServiceTime } from '../../../shared/enterprise.ts';

export const enterpriseRoleLabels: Readonly<Record<EnterpriseRole, string>> = {
  owner: '企业管理员',
  editor: '编辑者',
  reader: '只读成员',
};

/** The roles that an owner gives. */
export const memberRoles = [
  { value: 'reader', label: enterpriseRoleLabels.reader },
  { value: 'editor', label: enterpriseRoleLabels.editor },
] as const;

const enterpriseHistoryActionLabels = new Map([
  ['create', '创建企业'],
  ['member', '更新成员'],
  ['project', '创建项目'],
  ['import', '导入资料'],
  ['delete', '删除资料'],
  ['edit', '编辑资料'],
  ['staff', '创建员工账号'],
  ['transfer', '划转企业积分'],
  ['billing', '切换计费账户'],
]);

/**
 * Unknown values stay visible: an action without a label appears under its raw name, and a time
 * that cannot be parsed is printed as it came.
 */
export const describeHistoryEntry = ({ actor, actorName, action, at }: EnterpriseHistoryEntry) => ({
  actor: actorName || `账号 ${actor}`,
  action: enterpriseHistoryActionLabels.get(action) ?? action,
  time: parseServiceTime(at)?.toLocaleString('zh-CN') ?? String(at),
});

/** Points read as "1,234.5 积分". */
export function formatPoints(points: number | undefined): string {
  // Only missing or non-finite values become a dash; zero passes and reads "0 积分".
  if (points === undefined || !Number.isFinite(points)) return '—';
  return `${points.toLocaleString('zh-CN', { maximumFractionDigits: 4 })} 积分`;
}
