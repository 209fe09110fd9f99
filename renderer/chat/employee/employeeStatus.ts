/*
 * Turns the state of a chat into one status text, by checks in a fixed order of which the first
 * match wins.
 */
import type { ChatState } from '../../agent/conversation/snapshot.ts';
import { getToolRequests, type Message } from '../../agent/message.ts';

export interface EmployeeChat {
  hasFailed: boolean;
  isAsking: boolean;
  hasRun: boolean;
  chatState: ChatState;
  last: Message | undefined;
}

const waits: Partial<Record<ChatState, string>> = {
  waitingForUserInput: '等待你确认',
  loadingConversation: '正在加载会话',
  restartingAgent: '正在重连',
  compacting: '正在整理上下文',
};
const works: Partial<Record<ChatState, string>> = { thinking: '思考中', streaming: '正在生成回复' };

export function employeeStatus({
  hasFailed,
  isAsking,
  hasRun,
  chatState,
  last,
}: EmployeeChat): string {
  if (hasFailed) return '会话加载失败';
  // An open question outranks the chat state: with `isAsking`, even `streaming` reads 等待你确认.
  const wait = waits[isAsking ? 'waitingForUserInput' : chatState];
  if (wait) return wait;
  // An `idle` chat with `hasRun` still counts as at work; `works` has no entry for it, so it falls
  // to 正在执行.
  if (chatState !== 'idle' || hasRun) {
    if (last && getToolRequests(last).length > 0) return '正在执行工具';
    return works[chatState] ?? '正在执行';
  }
  if (!last) return '等待发送';
  return last.role === 'assistant' ? '本轮已结束' : '暂无回复';
}
