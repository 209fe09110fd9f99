import { useState } from 'react';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { useConnectorStatus } from '../../channels/connectors/connectorStatus.ts';
import { createExtensionDraft, type ExtensionDraft, withConnectors } from './extensionDraft.ts';

/** The tools of the chat that comes next. Each `visit` to the screen begins without a choice. */
export function useNextChatTools(visit: string, extensionsList: readonly ConfiguredExtension[]) {
  const status = useConnectorStatus(true);
  const [choice, setChoice] = useState<{ visit: string; draft: ExtensionDraft }>();
  const chosen = choice?.visit === visit ? choice.draft : undefined;
  return {
    /** What the composer shows and changes. */
    nextChatTools: {
      currentConnectorStatus: status,
      nextChatExtensionDraft:
        chosen ?? createExtensionDraft(withConnectors(extensionsList, status)),
      onNextChatExtensionDraftChange: (draft: ExtensionDraft) => setChoice({ visit, draft }),
    },
    chooseTools: (extensions: readonly ConfiguredExtension[]) => ({
      extensions: withConnectors(extensions, status),
      extensionDraft: chosen,
    }),
  };
}
