import type { ModelHealth } from '../../../shared/cloudCatalogs.ts';
import { type CloudModelSettings, effortLabel, formatContextSize } from './cloudModelSettings.ts';

/** Fewer requests say nothing about how reliable a model is. */
const MIN_SAMPLES = 10;

export function describeLatency(latencyMs: number | undefined): string {
  if (latencyMs === undefined) return '暂无样本';
  return latencyMs < 1_000 ? `${latencyMs} ms` : `${(latencyMs / 1_000).toFixed(2)} 秒`;
}

export function describeLoad(activeRequests: number | undefined): string {
  if (activeRequests === undefined) return '暂无数据';
  return activeRequests === 0 ? '空闲' : `${activeRequests} 个请求中`;
}

/** The effort in force: the chosen one, the one that the model's name fixes, or its default. */
export function describeEffort(id: string, pref: CloudModelSettings | undefined): string {
  if (pref?.effort) return effortLabel(pref.effort);
  const fixed = /^gemini-4-hydrogen-(low|medium|high|xhigh)$/.exec(id)?.[1];
  return fixed && !pref?.efforts.length ? `${effortLabel(fixed)}（固定）` : '模型默认';
}

export function describeContext(pref: CloudModelSettings | undefined): string {
  const tokens = pref?.context || pref?.defaultContext || pref?.maxContext;
  return tokens ? formatContextSize(tokens) : '模型默认';
}

/** How the last day went, for models that were asked often enough. */
export function describeDay(health: ModelHealth | undefined): string {
  if (!health || health.requests < MIN_SAMPLES) return '暂无足够样本';
  const { requests, successes } = health;
  return `${Math.round((successes / requests) * 100)}%（${successes}/${requests}）`;
}

export const formatTokens = (tokens: number): string => `${tokens.toLocaleString('zh-CN')} tokens`;
