import { z } from 'zod';
import {
  messageOf,
  type ToolCallContext,
  type ToolContent,
  type ToolOutcome,
  type ToolSource,
} from '../contracts.ts';

/** A tool that this program runs itself. What it throws becomes the text of a failed result. */
export interface OwnTool {
  name: string;
  description: string;
  input: z.ZodType;
  readOnly: boolean;
  run(input: unknown, context: ToolCallContext): Promise<ToolOutcome>;
}

export function ownTool<T>(
  tool: Omit<OwnTool, 'input' | 'run'> & {
    input: z.ZodType<T>;
    run(input: T, context: ToolCallContext): Promise<ToolOutcome>;
  },
): OwnTool {
  return { ...tool, run: (input, context) => tool.run(tool.input.parse(input), context) };
}

export function ownToolSource(
  extension: string,
  tools: readonly OwnTool[],
  more: Partial<Pick<ToolSource, 'instructions' | 'close'>> = {},
): ToolSource {
  const byName = new Map(tools.map((tool) => [`${extension}__${tool.name}`, tool]));
  const definitions = [...byName].map(([name, { description, input, readOnly }]) => {
    const { $schema: _, ...inputSchema } = z.toJSONSchema(input, { io: 'input' });
    return { name, description, inputSchema, readOnly };
  });
  return {
    tools: () => definitions,
    async call(name, input, context) {
      const tool = byName.get(name);
      if (!tool) return failure(`There is no tool ${name}.`);
      try {
        return await tool.run(input, context);
      } catch (error) {
        return failure(error instanceof z.ZodError ? z.prettifyError(error) : messageOf(error));
      }
    },
    close: () => Promise.resolve(),
    ...more,
  };
}

export function text(value: string): ToolContent {
  return { type: 'content', content: { type: 'text', text: value } };
}

export function success(...content: ToolContent[]): ToolOutcome {
  return { content, failed: false };
}

export function failure(message: string): ToolOutcome {
  return { content: [text(message)], failed: true };
}
