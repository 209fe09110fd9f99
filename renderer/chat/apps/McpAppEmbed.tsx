import { memo } from 'react';
import { McpAppRenderer } from './McpAppRenderer.tsx';
import { sendForApp } from './messagesOfApps.ts';
import type { AppCall } from './turnApps.ts';

/** An app inside the conversation, to which it may add a message. */
export const McpAppEmbed = memo(function McpAppEmbed(call: AppCall & { sessionId: string }) {
  return <McpAppRenderer {...call} append={sendForApp} />;
});
