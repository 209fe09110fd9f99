import type { ComponentType } from 'react';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';

interface PublishingDeskProps {
  /** Another one starts the desk afresh. */
  accountId: string;
  /** Asks the workbench area `publishing`. */
  request: WorkbenchRequester;
  /** The agent can control a browser. */
  browserReady: boolean;
  /** Hands a text to a chat; fails when the chat did not take it. */
  onStartBrowser: (text: string) => Promise<void>;
}

/**
 * Brings approved tasks to the channels. It is still to be built; until then no way leads to it. Its
 * code must come at its first use.
 */
export const PublishingDesk: ComponentType<PublishingDeskProps> | undefined = undefined;
