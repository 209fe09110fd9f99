import { randomUUID } from 'node:crypto';
import type { JsonObject, ToolOutcome } from '../contracts.ts';
import { InjectionGuard } from '../security/injectionGuard.ts';
import type { LiveSession } from '../sessions/liveSession.ts';
import { statusMessage } from '../sessions/updates.ts';
import type { Run } from './run.ts';
import type { TurnServices } from './services.ts';
import { SignOfLife } from './signOfLife.ts';
import { runToolCall } from './toolCalls.ts';
import { toolStep } from './toolStep.ts';

/**
 * Runs a tool for a page that an extension shows. The call is no step of the conversation, but it is
 * inspected and asked about like one.
 */
export async function runPageCall(
  services: TurnServices,
  session: LiveSession,
  run: Run,
  name: string,
  input: JsonObject,
): Promise<ToolOutcome> {
  const life = new SignOfLife(() => {});
  const tell = (notice: string) => session.send(statusMessage('notice', notice));
  const { config } = services;
  const guard = new InjectionGuard({ config, signal: run.signal, tell, messages: () => [] });
  const step = toolStep(name, input, session.extensions.findTool(name)?.tool);
  const call = { ...step, type: 'tool_call' as const, id: `call_${randomUUID()}`, input };
  const record = {
    toolCallId: call.id,
    title: step.title,
    kind: step.kind,
    status: 'pending',
    rawInput: input,
    _meta: {
      nimbrel: { toolCall: { toolName: name, extensionName: step.extension }, isAppCall: true },
    },
  };
  try {
    const turn = { ...services, session, run, life, guard, caller: 'app' as const };
    return await runToolCall(turn, call, record);
  } finally {
    life.end();
  }
}
