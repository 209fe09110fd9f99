import { useEffect, useState } from 'react';
import { type ConnectorId, connectorCatalog } from '../../../shared/connectorCatalog.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { toast } from '../../shell/toasts/toasts.ts';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';

const SorvelConnectorCard = atFirstUse(
  async () => (await import('../sorvel/SorvelConnectorCard.tsx')).SorvelConnectorCard,
);

/** Answers whoever asks for the setup of a connector. Where there is none yet, it says so. */
export function ConnectorDialogHost() {
  const [opened, setOpened] = useState<ConnectorId>();
  useEffect(
    () =>
      listenAppEvent(appEvents.OPEN_CONNECTOR, (id) => {
        if (id === 'sorvel') return setOpened(id);
        const { title } = connectorCatalog[id];
        toast(`此版本尚未提供“${title}”的连接设置。`, { toastId: 'connector-setup' });
      }),
    [],
  );
  if (!opened) return null;
  const { title, description } = connectorCatalog[opened];
  return (
    <DialogFrame
      title={title}
      description={description}
      holdsInput
      onClose={() => setOpened(undefined)}
    >
      <SorvelConnectorCard />
    </DialogFrame>
  );
}
