import { z } from 'zod';

// Compiled checks need eval, which the window's content-security policy refuses.
z.config({ jitless: true });

export { z };

/** A whole number from 0, as the agent sends sizes, counts and limits. */
export const count = z.int().min(0);
export const optionalText = z.string().nullish();
export const optionalCount = count.nullish();
export const optionalFlag = z.boolean().nullish();
export const textList = z.array(z.string());
export const textMap = z.record(z.string(), z.string());
/** A JSON object whose fields only its reader knows, such as `_meta`. */
export const anyMap = z.record(z.string(), z.unknown());

/** The agent's answer as its record says; a mismatch fails and names the fields, not their values. */
export function checkAnswer<Result>(
  method: string,
  record: z.ZodType<Result>,
  answer: unknown,
): Result {
  const { data, error, success } = record.safeParse(answer);
  if (success) return data;
  const fields = error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`);
  throw new Error(`The agent's answer to ${method} is not valid. ${fields.join('; ')}`, {
    cause: error,
  });
}
