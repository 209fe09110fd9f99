import { z } from 'zod';
import type { MessagePart } from './messages.ts';

const item = z.discriminatedUnion('type', [
  z.object({ type: z.literal('text'), text: z.string() }),
  z.object({
    type: z.literal('image'),
    data: z.string(),
    mimeType: z.string(),
    _meta: z.object({ path: z.string() }).optional().catch(undefined),
  }),
  z
    .object({ type: z.literal('resource_link'), uri: z.string() })
    .transform(({ uri }) => ({ type: 'text' as const, text: uri })),
  z
    .object({
      type: z.literal('resource'),
      resource: z.object({ uri: z.string(), text: z.string() }),
    })
    .transform(({ resource: { uri, text } }) => ({
      type: 'text' as const,
      text: `${uri}\n${text}`,
    })),
]);

/** What a window sends as a message; kinds that no model can take are left out. */
export function promptParts(content: readonly unknown[]): MessagePart[] {
  return content.flatMap((value) => {
    const parsed = item.safeParse(value);
    return parsed.success ? [parsed.data] : [];
  });
}
