import { ArrowUpRight } from 'lucide-react';
import { isCloudProvider } from '../../../shared/cloudModels.ts';
import { openWhenSignedIn } from '../../account/panel/accountActions.ts';
import { accountState, currentBilling } from '../../account/panel/accountState.ts';
import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import type { SystemNotificationPart } from '../../agent/message.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { useStore } from '../../lib/store.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { AnswerNotice } from './AnswerNotice.tsx';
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
    <AnswerNotice
      isWarning
      title={formatMessage(creditsExhaustedNotificationMessages.insufficientCredits)}
      text={notification.msg}
    >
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
    </AnswerNotice>
  );
}
