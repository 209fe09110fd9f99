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
