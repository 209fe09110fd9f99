import { useState } from 'react';
import { coreErrorText, desktopBridge } from '../../agent/bridge.ts';
import { openConnector, parsePausedConnectors } from '../../channels/connectors/connectors.ts';
import { parseOfficeStates } from '../../channels/connectors/office/officeConnections.ts';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';

/** The agent reads by the connector, so its setup comes first where that cannot be used. */
async function draftReading(username: string, documentUrl: string): Promise<void> {
  const request = createWorkbenchRequester(username);
  const [states, preferences] = await Promise.all([
    request('officeStatus').then(parseOfficeStates),
    request('connectorPreferences').then(parsePausedConnectors),
  ]);
  if (states['tencent-docs']?.state !== 'connected' || preferences.includes('tencent-docs')) {
    return openConnector('tencent-docs');
  }
  const wish = '请通过腾讯文档连接器读取我在资料库打开的这份文档，并概述主要内容。';
  await desktopBridge.orvaneWorkbenchDraft(username, `${wish}\n${documentUrl}`);
}

/** Asks the agent, by a draft that the user sends, to read the document that a page shows. */
export function useReadingDraft(username: string) {
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState('');
  async function start(documentUrl: string) {
    setBusy(true);
    setFailure('');
    await draftReading(username, documentUrl).catch((error: unknown) =>
      setFailure(coreErrorText(error) || '无法创建阅读草稿，请重试。'),
    );
    setBusy(false);
  }
  return { isBusy, failure, start, dismiss: () => setFailure('') };
}
