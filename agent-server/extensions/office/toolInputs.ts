import { extname } from 'node:path';
import { z } from 'zod';

export const kindOf = (path: string) => extname(path).slice(1).toLowerCase();

export function pathOf(...kinds: string[]) {
  const endings = kinds.map((kind) => `.${kind}`).join(', ');
  return z
    .string()
    .refine((path) => kinds.includes(kindOf(path)), `The name must end in ${endings}`)
    .describe(`Ends in ${endings}`);
}

/** Spreadsheets keep 15 digits: a longer number, such as that of a card, would lose its last ones. */
const isKept = (value: unknown): boolean =>
  !Number.isInteger(value) || Number((value as number).toPrecision(15)) === value;

export const cellValue = z
  .union([z.string(), z.number(), z.boolean(), z.null()])
  .refine(isKept, 'A number of more than 15 digits must be given as a text');
