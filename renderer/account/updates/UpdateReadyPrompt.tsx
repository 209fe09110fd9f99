import { useEffect } from 'react';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { useStore } from '../../lib/store.ts';
import { closeUpdateCard, offerReadyUpdate, updateCard, useReadyUpdateVersion } from './updates.ts';

const UpdateCard = atFirstUse(() => import('./UpdateCard.tsx').then((module) => module.UpdateCard));

/** Shows the update card: when the user asks for it, and by itself once for each new version. */
export function UpdateReadyPrompt() {
  const version = useReadyUpdateVersion();
  const card = useStore(updateCard);
  useEffect(() => (version ? offerReadyUpdate(version) : undefined), [version]);
  if (!card) return null;
  const { readyVersion } = card;
  return <UpdateCard key={readyVersion} readyVersion={readyVersion} onClose={closeUpdateCard} />;
}
