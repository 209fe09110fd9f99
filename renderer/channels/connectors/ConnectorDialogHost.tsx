import { useEffect } from 'react';
import { connectorCatalog } from '../../../shared/connectorCatalog.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { toast } from '../../shell/toasts/toasts.ts';

/** Answers whoever asks for the setup of a connector. There is none yet, and it says so. */
export function ConnectorDialogHost() {
  useEffect(
    () =>
      listenAppEvent(appEvents.OPEN_CONNECTOR, (id) => {
        const { title } = connectorCatalog[id];
        toast(`此版本尚未提供“${title}”的连接设置。`, { toastId: 'connector-setup' });
      }),
    [],
  );
  return null;
}
