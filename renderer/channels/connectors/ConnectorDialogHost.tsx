/*
 * Shows the setup dialog of the connector named by the latest `OPEN_CONNECTOR` event. Local
 * connectors go to the router; `sorvel` gets a frame with its own card. Both are imported
 * dynamically, so their code is not part of this module's static imports.
 */
import { useEffect, useState } from 'react';
import type { ConnectorId } from '../../../shared/connectorCatalog.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { ConnectorHeading } from './ConnectorHeading.tsx';
import { isLocalConnector } from './connectors.ts';

const SorvelConnectorCard = atFirstUse(
  async () => (await import('../sorvel/SorvelConnectorCard.tsx')).SorvelConnectorCard,
);
const ConnectorDialogRouter = atFirstUse(
  async () => (await import('./ConnectorDialogRouter.tsx')).ConnectorDialogRouter,
);

/** Answers whoever asks for the setup of a connector. The newest question replaces what is open. */
export function ConnectorDialogHost() {
  const [opened, setOpened] = useState<ConnectorId>();
  // The state setter itself is the listener. It keeps its identity between renders, so one
  // subscription for the life of the component is enough.
  useEffect(() => listenAppEvent(appEvents.OPEN_CONNECTOR, setOpened), []);
  const close = () => setOpened(undefined);
  // The key makes a change from one local connector to another start a new router, with no state
  // left from the previous one.
  if (isLocalConnector(opened)) {
    return <ConnectorDialogRouter key={opened} id={opened} close={close} />;
  }
  // Covers the closed state as well as any id that has no dialog here.
  if (opened !== 'sorvel') return null;
  return (
    <DialogFrame
      title={<ConnectorHeading id="sorvel" title="Sorvel连接器" />}
      holdsInput
      onClose={close}
    >
      <SorvelConnectorCard />
    </DialogFrame>
  );
}
