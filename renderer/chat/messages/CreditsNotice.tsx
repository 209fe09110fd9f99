import { ArrowUpRight, TriangleAlert } from 'lucide-react';
import { isCloudProvider } from '../../../shared/cloudModels.ts';
import { openWhenSignedIn } from '../../account/panel/accountActions.ts';
import { accountState, currentBilling } from '../../account/panel/accountState.ts';
import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import type { SystemNotificationPart } from '../../agent/message.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { useStore } from '../../lib/store.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { FailureActions } from './FailureActions.tsx';
import { topUpUrlOf } from './topUpUrl.ts';

const creditsExhaustedNotificationMessages = defineMessages({
  insufficientCredits: {
    id: 'creditsExhaustedNotification.insufficientCredits',
    defaultMessage: 'Insufficient Credits',
  },
  addCredits: { id: 'creditsExhaustedNotification.addCredits', defaultMessage: 'Add credits' },
});

interface CreditsNoticeProps {
  notification: SystemNotificationPart;
  /** Undefined for a chat that can only be looked at. */
  sessionId: string | undefined;
}

/** The account's own points are sold here; those of an enterprise come from its administrator. */
function useSellsPoints(sessionId = ''): boolean {
  const provider = useSettledSession(sessionId)?.session?.provider_name;
  const billing = currentBilling(useStore(accountState));
  return isCloudProvider(provider ?? '') && !billing?.teamId;
}

/** Says that the account has nothing left to answer with. */
export function CreditsNotice({ notification, sessionId }: CreditsNoticeProps) {
  const { formatMessage } = useIntl();
  const url = topUpUrlOf(notification.data);
  const sellsPoints = useSellsPoints(sessionId);
  return (
    <section className="flex flex-wrap items-start gap-x-2.5 gap-y-2 rounded-lg border border-border-warning/55 bg-attention px-3 py-2.5 text-sm">
      <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-text-warning" />
      <div className="min-w-60 flex-1">
        <b>{formatMessage(creditsExhaustedNotificationMessages.insufficientCredits)}</b>
        <p className="text-pretty wrap-anywhere text-text-secondary">{notification.msg}</p>
      </div>
      <FailureActions sessionId={sessionId} isOfModel>
        {url ? (
          <Button size="xs" variant="outline" onClick={() => void desktopBridge.openExternal(url)}>
            {formatMessage(creditsExhaustedNotificationMessages.addCredits)}
            <ArrowUpRight aria-hidden />
          </Button>
        ) : (
          sellsPoints && (
            <Button
              size="xs"
              variant="outline"
              onClick={() => openWhenSignedIn({ kind: 'shop', view: 'points' })}
            >
              {formatMessage(creditsExhaustedNotificationMessages.addCredits)}
            </Button>
          )
        )}
      </FailureActions>
    </section>
  );
}
