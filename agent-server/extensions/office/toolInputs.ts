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
