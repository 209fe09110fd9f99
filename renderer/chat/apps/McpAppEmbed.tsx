import { memo } from 'react';
import { submitToSession } from '../chatActions.ts';
import { McpAppRenderer } from './McpAppRenderer.tsx';
import type { AppCall } from './turnApps.ts';

/** An app inside the conversation, to which it may add a message. */
export const McpAppEmbed = memo(function McpAppEmbed(call: AppCall & { sessionId: string }) {
  const append = (msg: string) => submitToSession(call.sessionId, { msg, images: [] });
  return <McpAppRenderer {...call} append={append} />;
});
