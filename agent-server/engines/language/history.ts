import type {
  ChatHistoryItem,
  ChatModelFunctionCall,
  ChatModelFunctions,
  ChatModelResponse,
} from 'node-llama-cpp';
import type { ModelPart, ModelRequest } from '../../contracts.ts';
import { joinText } from '../../models/openAiRequest.ts';
import { providerToolName, toolParameters } from '../../models/toolNames.ts';

/** A conversation as the engine has it: there a tool's result is a part of its call. */
export function toHistory({ system, messages }: ModelRequest): ChatHistoryItem[] {
  const history: ChatHistoryItem[] = system ? [{ type: 'system', text: system }] : [];
  const calls = new Map<string, ChatModelFunctionCall>();
  /** The model's answer goes on behind the results of its tools. */
  const answer = (): ChatModelResponse => {
    const last = history.at(-1);
    if (last?.type === 'model') return last;
    const started: ChatModelResponse = { type: 'model', response: [] };
    history.push(started);
    return started;
  };

  for (const { role, parts } of messages) {
    for (const part of parts) {
      if (part.type === 'tool_result') {
        const call = calls.get(part.callId);
        if (call) call.result = resultText(part);
      }
    }
    const text = joinText(parts, 'text');
    if (role === 'user') {
      if (text) history.push({ type: 'user', text });
      continue;
    }
    const { response } = answer();
    const thought = joinText(parts, 'thinking');
    if (thought) {
      response.push({ type: 'segment', segmentType: 'thought', text: thought, ended: true });
    }
    if (text) response.push(text);
    for (const part of parts) {
      if (part.type !== 'tool_call') continue;
      const name = providerToolName(part.name);
      const call: ChatModelFunctionCall = {
        type: 'functionCall',
        name,
        params: part.input,
        result: '',
      };
      calls.set(part.id, call);
      response.push(call);
    }
  }
  answer();
  return history;
}

function resultText({ parts, failed }: Extract<ModelPart, { type: 'tool_result' }>): string {
  const text = joinText(parts, 'text');
  return failed ? `The tool failed: ${text}` : text;
}

/**
 * The engine holds a model to the form of the parameters and demands every one of them, so that it
 * would invent those it may leave out. The real schema stands in the description.
 */
export function toFunctions({ tools }: ModelRequest): ChatModelFunctions {
  return Object.fromEntries(
    tools.map((tool) => [
      providerToolName(tool.name),
      {
        description: `${tool.description}\nParameters: ${JSON.stringify(toolParameters(tool))}`,
        params: { type: 'object', additionalProperties: true },
      },
    ]),
  );
}
