import { isRequestId, QUOTA_PER_POINT, type UsageLogEntry } from '../../../shared/account.ts';
import { isSubRecipeTool } from '../../agent/activity/delegations.ts';
import { ownToolName } from '../../agent/activity/toolActivity.ts';
import {
  calledTool,
  getToolRequests,
  getToolResponses,
  type Message,
  type ToolResponsePart,
} from '../../agent/message.ts';

/** The requests for which the service has billed some messages. */
export interface UsageReceipts {
  readonly ids: readonly string[];
  /** A billed step has no id, so the ids do not cover everything. */
  readonly incomplete: boolean;
  /** Sub-agents have worked, too; they are billed in their own sessions. */
  readonly delegated: boolean;
}

/** The request that made an image; none for a failed call, which costs nothing. */
function imageReceipt({ toolResult: { value } }: ToolResponsePart): unknown[] {
  if (!value || value.isError) return [];
  const output = value.structuredContent;
  return [typeof output === 'object' && output && Reflect.get(output, 'orvane_request_id')];
}

export function collectUsageReceipts(messages: readonly Message[]): UsageReceipts {
  const billed: unknown[] = [];
  const imageCalls = new Set<string>();
  let delegated = false;
  for (const message of messages) {
    const { usage } = message.metadata;
    if (message.role === 'assistant' && usage) billed.push(usage.requestId);
    for (const request of getToolRequests(message)) {
      const name = calledTool(request)?.name ?? '';
      // Any other service sends its bill to the user's account there.
      if (ownToolName(name) === 'generate_image') imageCalls.add(request.id);
      delegated ||= name === 'delegate' || name.endsWith('__delegate') || isSubRecipeTool(name);
    }
    const images = getToolResponses(message).filter(({ id }) => imageCalls.has(id));
    billed.push(...images.flatMap(imageReceipt));
  }
  const ids = [...new Set(billed.filter(isRequestId))];
  return { ids, incomplete: !billed.every(isRequestId), delegated };
}

/** The sum, or null unless each request has a sound record and no other that disagrees. */
export function reconcilePoints(
  ids: readonly string[],
  records: readonly UsageLogEntry[],
): number | null {
  const wanted = new Set(ids);
  // Added up in the service's whole units, so that 0.1 and 0.2 make 0.3.
  const units = new Map<string, number>();
  for (const { requestId = '', points } of records) {
    if (!wanted.has(requestId)) continue;
    if (!Number.isFinite(points) || points < 0) return null;
    const billed = Math.round(points * QUOTA_PER_POINT);
    if ((units.get(requestId) ?? billed) !== billed) return null;
    units.set(requestId, billed);
  }
  if (wanted.size === 0 || units.size < wanted.size) return null;
  return [...units.values()].reduce((sum, one) => sum + one) / QUOTA_PER_POINT;
}

/** Two to four decimals: 1.50 积分, 0.123 积分. */
export function formatPoints(points: number): string {
  return `${points.toFixed(4).replace(/0{1,2}$/, '')} 积分`;
}
