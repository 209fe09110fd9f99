import { z } from 'zod';
import { isObject } from '../../shared/jsonObject.ts';
import type { JsonObject, ToolSource } from '../contracts.ts';
import { failure, success, text } from '../extensions/ownTools.ts';
import { plainSchema } from '../extensions/plainSchema.ts';
import { FINAL_OUTPUT } from '../turn/finalOutput.ts';

/** Tools take records, so any other result stands in one. */
function recordSchema(schema: unknown): JsonObject {
  if (isObject(schema) && (schema['type'] === 'object' || isObject(schema['properties']))) {
    return schema;
  }
  return { type: 'object', properties: { result: schema }, required: ['result'] };
}

/** A schema with words that the library does not know only guides the model. */
function checkOf(schema: JsonObject): z.ZodType {
  try {
    return z.fromJSONSchema(schema);
  } catch {
    return z.unknown();
  }
}

/** The tool that takes a result only in the form that the recipe asks for. */
export function openResultTool(schema: unknown): ToolSource {
  const wanted = recordSchema(schema);
  const check = checkOf(wanted);
  const tool = {
    name: FINAL_OUTPUT,
    description:
      'Hand in the result of the whole task, in this form. It ends your work, so call it last and alone.',
    inputSchema: plainSchema(wanted),
    readOnly: true,
    onlySpeaks: true,
  };
  return {
    tools: () => [tool],
    instructions: async () =>
      `When the task is done, hand in its result with ${FINAL_OUTPUT}; do not write it as a text.`,
    accepts: (_name, input) => check.safeParse(input).success,
    async call(_name, input) {
      const { success: fits, error } = check.safeParse(input);
      return fits ? success(text('The result was handed in.')) : failure(z.prettifyError(error));
    },
    close: async () => {},
  };
}
