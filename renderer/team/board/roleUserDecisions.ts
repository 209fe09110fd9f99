/*
 * Tells what the user has to decide for each role, from the texts here or from the film crew's own
 * data.
 */
import { type ExpertRoleKey, filmCrewRoles } from '../../../shared/expertRoles.ts';

const roleUserDecisions = {
  director: '确定推广目标、主推选题和花费上限',
  xiaohongshu: '核对真实体验，选定封面和标题',
  wechat: '核实数据来源、授权和发布账号',
  douyin: '确认出镜、音乐版权和发布时段',
  design: '选定设计稿，核实素材授权与预算',
  video: '确认分镜、拍摄条件和成片版本',
  finance: '核验原始凭证，审批付款与入账',
  sales: '确认报价、折扣和对客承诺',
  support: '决定退款、赔偿和特殊情况的处理方式',
  analyst: '核对指标口径，确认分析结论和后续行动',
  hr: '审批招聘、录用和人员信息使用范围',
  operations: '确认流程负责人、期限和权限范围',
  accounting: '核验原始凭据并审批入账或冲销',
  quality: '确认质检标准、整改责任人和验收结果',
} as const;

/**
 * A role missing from the table must be in filmCrewRoles, or reading `check` throws.
 */
export const userDecisionOf = (role: ExpertRoleKey): string =>
  role in roleUserDecisions
    ? roleUserDecisions[role as keyof typeof roleUserDecisions]
    : filmCrewRoles[role as keyof typeof filmCrewRoles].check;
