/*
 * Turns tools with zod schemas into a `ToolSource` that lists, inspects and runs them. `ownTool`
 * wraps a typed tool so that raw arguments are checked before its own code sees them, and
 * `ownToolSource` gathers such tools under prefixed names. The same check decides `accepts`, so
 * that answer agrees with what a later call does. Errors thrown during a call end up as failed
 * outcomes, while those from an inspection reach the caller.
 */
import { z } from 'zod';
import {
  type CallInspection,
  type JsonObject,
  messageOf,
  type ToolCallContext,
  type ToolContent,
  type ToolOutcome,
  type ToolSource,
} from '../contracts.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { plainSchema } from './plainSchema.ts';

/** A tool that this program runs itself. What it throws becomes the text of a failed result. */
export interface OwnTool {
  name: string;
  description: string;
  input: z.ZodType;
  readOnly: boolean;
  onlySpeaks?: boolean;
  costsPoints?: boolean;
  /** The page that shows its results; the source's `readResource` gives it. */
  appResource?: string;
  inspect(input: object, workingDir: string, sessionId?: string): Promise<CallInspection>;
  run(input: unknown, context: ToolCallContext): Promise<ToolOutcome>;
}

export function ownTool<T>(
  tool: Omit<OwnTool, 'input' | 'inspect' | 'run'> & {
    input: z.ZodType<T>;
    /**
     * `NoInfer` leaves `input` to settle T, so a wrongly typed inspection is an error here and
     * doesn't widen T.
     */
    inspect?(input: NoInfer<T>, workingDir: string, sessionId?: string): Promise<CallInspection>;
    run(input: T, context: ToolCallContext): Promise<ToolOutcome>;
  },
): OwnTool {
  return {
    ...tool,
    async inspect(input, workingDir, sessionId) {
      const known = readInput(tool.input, input);
      return (await tool.inspect?.(known, workingDir, sessionId)) ?? {};
    },
    // Bad arguments throw at once here, not through a rejected promise, so a caller needs its
    // `try` around the call itself.
    run: (input, context) => tool.run(readInput(tool.input, input), context),
  };
}

/** An argument that the tool would pass over could make the user believe in another call. */
function checkInput<T>(record: z.ZodType<T>, input: unknown): z.ZodSafeParseResult<T> {
  // Strict reading makes an unknown key an error, where zod would otherwise drop it silently. This
  // reaches only the top level, and a schema that is no plain object, such as a union, is used as
  // it stands.
  const exact =
    record instanceof z.ZodObject ? (record.strict() as z.ZodType as z.ZodType<T>) : record;
  const read = exact.safeParse(input);
  if (read.success) return read;
  // Many models write null for what they leave out.
  const given = Object.entries(isObject(input) ? input : {}).filter(([, value]) => value !== null);
  // The nulls go only on a second try, because a schema may allow null. With an optional number
  // `limit`, { path: 'a', limit: null } fails first and then passes as { path: 'a' }. Nulls deeper
  // inside stay.
  const readWithout = exact.safeParse(Object.fromEntries(given));
  return readWithout.success ? readWithout : read;
}

function readInput<T>(record: z.ZodType<T>, input: unknown): T {
  const { success: fits, data, error } = checkInput(record, input);
  if (!fits) throw new Error(z.prettifyError(error));
  return data;
}

/** Every new chat lists the same tools again. */
const schemas = new WeakMap<z.ZodType, JsonObject>();

function schemaOf(input: z.ZodType): JsonObject {
  const known = schemas.get(input);
  if (known) return known;
  // With `io: 'input'` a field that has a default is not listed as required. The result is shared
  // by all sources that use this zod object, so nobody may change it.
  const schema = plainSchema(z.toJSONSchema(input, { io: 'input' }));
  schemas.set(input, schema);
  return schema;
}

export function ownToolSource(
  extension: string,
  tools: readonly OwnTool[],
  more: Partial<Pick<ToolSource, 'instructions' | 'readResource' | 'close'>> = {},
): ToolSource {
  const byName = new Map(tools.map((tool) => [`${extension}__${tool.name}`, tool]));
  const definitions = [...byName].map(([name, tool]) => {
    const { description, input, readOnly, onlySpeaks, costsPoints, appResource } = tool;
    const inputSchema = schemaOf(input);
    return {
      name,
      description,
      inputSchema,
      readOnly,
      ...(onlySpeaks && { onlySpeaks }),
      ...(costsPoints && { costsPoints }),
      ...(appResource && { appResource }),
    };
  });
  return {
    tools: () => definitions,
    inspect: async (name, input, workingDir, sessionId) =>
      (await byName.get(name)?.inspect(input, workingDir, sessionId)) ?? {},
    accepts(name, input) {
      const tool = byName.get(name);
      // An unknown name is accepted here, and `call` then answers it with a failure.
      return !tool || checkInput(tool.input, input).success;
    },
    async call(name, input, context) {
      const tool = byName.get(name);
      if (!tool) return failure(`There is no tool ${name}.`);
      try {
        // Without this `await` a rejected run would slip past the `catch`.
        return await tool.run(input, context);
      } catch (error) {
        return failure(messageOf(error));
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
