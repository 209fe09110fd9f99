import { getToolRequests, type Message, startsTurn } from '../agent/message.ts';

/** What a turn without progress waits for: a tool, the model after its tools, or the model. */
export type StallKind = 'tool' | 'afterTool' | 'model';

export function classifyStall(messages: readonly Message[]): StallKind {
  const answered = new Set<string>();
  for (const message of messages.toReversed()) {
    if (startsTurn(message) && !message.metadata.steer) break;
    for (const part of message.content) if (part.type === 'toolResponse') answered.add(part.id);
    if (getToolRequests(message).some(({ id }) => !answered.has(id))) return 'tool';
  }
  return answered.size > 0 ? 'afterTool' : 'model';
}

export function formatIdleTime(seconds: number): string {
  const minutes = Math.floor(seconds / 60);
  return minutes === 0 ? `${seconds} 秒` : `${minutes} 分 ${seconds % 60} 秒`;
}
