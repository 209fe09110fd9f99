/*
 * Keeps what is known of the WeCom connection in small stores and offers the operations that
 * change it. `open` reads the status once and again after each account event; `change` sends an
 * operation, checks the answer and then tells the other listeners. Reads may overlap, so a token
 * from `latestOnly` lets only the newest one write to the stores. The hook at the end ties one
 * such object to a component's lifetime and turns the stores into render values.
 */
import { useEffect, useState } from 'react';
import { appEvents, listenAppEvent } from '../../../agent/appEvents.ts';
import { getErrorMessage } from '../../../agent/connection/agentErrors.ts';
import { z } from '../../../agent/records/zod.ts';
import { latestOnly } from '../../../lib/latestOnly.ts';
import { createStore, useStore } from '../../../lib/store.ts';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { createActionRunner } from '../../actionRunner.ts';
import { notifyChannelAccountsChanged } from '../connectors.ts';

const statusRecord = z.object({
  configured: z.boolean().default(false),
  state: z.string().optional(),
  account: z.string().optional(),
  name: z.string().optional(),
});

type ChannelChange = 'wecomConnect' | 'wecomVerify' | 'wecomDisconnect';

/** The connection to the company's own app, by credentials that are kept on this computer. */
export function createChannelConnection(request: WorkbenchRequester) {
  const connection = createStore<z.infer<typeof statusRecord> | undefined>(undefined);
  const readError = createStore('');
  // True until the first read that still counts has ended, well or badly. Later reads do not set
  // it again, so a refresh in the background does not make the panel busy.
  const isReading = createStore(true);
  const actions = createActionRunner((error) => getErrorMessage(error) || '渠道请求未完成。');
  const ask = latestOnly();

  async function read(): Promise<void> {
    const isLatest = ask();
    try {
      const status = statusRecord.parse(await request('wecomStatus'));
      if (!isLatest()) return;
      connection.set(status);
      readError.set('');
    } catch (error) {
      // An overtaken read may not report its failure either, or an old error would stand beside a
      // newer status.
      if (!isLatest()) return;
      readError.set(getErrorMessage(error) || '暂时无法读取连接状态。');
    }
    isReading.set(false);
  }

  return {
    connection,
    readError,
    isReading,
    actions,
    // `parameters` is spread last, so an `account` given by the caller wins over the one on
    // display.
    change: (operation: ChannelChange, parameters: object = {}) =>
      actions.perform(
        async () => {
          // The core refuses when another window has connected another company than this one.
          const named = { account: connection.get()?.account, ...parameters };
          const answer = await request(operation, named).catch((error: unknown) => {
            // That may be so, or the service has said that the credentials no longer work.
            if (operation !== 'wecomConnect') notifyChannelAccountsChanged();
            throw error;
          });
          const status = statusRecord.parse(answer);
          // For a disconnect, `configured: false` is the expected outcome; for the other two it is
          // a failure even though the request itself went through.
          if (operation !== 'wecomDisconnect' && !status.configured) {
            // A failed verification replaces the shown status, since it concerns the connection on
            // display. A failed connect leaves the former status standing.
            if (operation === 'wecomVerify') connection.set(status);
            throw new Error('授权验证未完成。');
          }
          connection.set(status);
          readError.set('');
          notifyChannelAccountsChanged();
        },
        operation === 'wecomDisconnect' ? '已移除本机连接。' : '连接验证成功。',
      ),
    /** Reads the status now and after changes elsewhere. The returned function ends that. */
    open(): () => void {
      const stopListening = listenAppEvent(appEvents.CHANNEL_ACCOUNT_CHANGED, () => void read());
      void read();
      return () => {
        stopListening();
        // Taking a new token makes a read still under way outdated, so its answer is dropped after
        // closing.
        ask();
      };
    },
  };
}

export function useChannelConnection(request: WorkbenchRequester) {
  // Created once, by the initialiser: a different `request` in a later render is not taken up.
  const [state] = useState(() => createChannelConnection(request));
  useEffect(() => state.open(), [state]);
  const isReading = useStore(state.isReading);
  const isActing = useStore(state.actions.isBusy);
  return {
    connection: useStore(state.connection),
    busy: isReading || isActing,
    readError: useStore(state.readError),
    notice: useStore(state.actions.notice),
    change: state.change,
  };
}
