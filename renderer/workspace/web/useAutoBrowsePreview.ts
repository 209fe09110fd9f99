import { useEffect, useRef } from 'react';
import { openedUrlOfToolCall, toolPreviewUrl } from '../../agent/activity/openedPages.ts';
import {
  getToolRequests,
  getToolResponses,
  type Message,
  startsTurn,
} from '../../agent/message.ts';

/** Shows the pages that tools open while the run goes on: each once, and none of a past run. */
export function useAutoBrowsePreview(
  messages: readonly Message[],
  running: boolean,
  browse: (url: string) => void,
): void {
  const last = useRef<{ handled: Set<string>; running: boolean }>(undefined);
  useEffect(() => {
    // The last result may come together with the end of the run.
    const mayBrowse = last.current !== undefined && (running || last.current.running);
    const handled = last.current?.handled ?? new Set();
    last.current = { handled, running };
    const turn = messages.slice(messages.findLastIndex(startsTurn) + 1);
    for (const response of turn.flatMap(getToolResponses)) {
      if (handled.has(response.id)) continue;
      handled.add(response.id);
      const request =
        mayBrowse && turn.flatMap(getToolRequests).find(({ id }) => id === response.id);
      const url = request && openedUrlOfToolCall(request);
      if (url && toolPreviewUrl(response) === url) browse(url);
    }
  }, [messages, running, browse]);
}
