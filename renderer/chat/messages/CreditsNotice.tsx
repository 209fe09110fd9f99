import { ArrowUpRight } from 'lucide-react';
import { useNavigate } from 'react-router';
import { isCloudProvider } from '../../../shared/cloudModels.ts';
import { openWhenSignedIn } from '../../account/panel/accountActions.ts';
import { accountState, currentBilling } from '../../account/panel/accountState.ts';
import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import type { SystemNotificationPart } from '../../agent/message.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { providerNames } from '../../agent/providers/providerNames.ts';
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

/** Leads to where the user chooses who pays. */
function AdministrationButton({ team }: { team: string }) {
  const navigate = useNavigate();
  return (
    <Button
      size="xs"
      variant="outline"
      onClick={() => void navigate('/library', { state: { administrationOf: team } })}
    >
      企业管理
    </Button>
  );
}

interface CreditsNoticeProps {
  notification: SystemNotificationPart;
  /** Undefined for a chat that can only be looked at. */
  sessionId: string | undefined;
}

/** Says that the account, or one of the user's own at a provider, has nothing left to answer with. */
export function CreditsNotice({ notification, sessionId }: CreditsNoticeProps) {
  const { formatMessage } = useIntl();
  const url = topUpUrlOf(notification.data);
  const current = useSettledSession(sessionId ?? '')?.session?.provider_name ?? '';
  // Older notices name none, and the chat may have another one by now.
  const provider = notification.data?.provider ?? '';
  const name = useStore(providerNames)[provider] ?? provider;
  const isCloud = isCloudProvider(provider || current);
  const billing = currentBilling(useStore(accountState));
  const isOfTeam = isCloud && Boolean(notification.data?.isOfTeam);
  const title =
    (!isCloud && name) ||
    (isOfTeam && '企业额度不可用') ||
    formatMessage(creditsExhaustedNotificationMessages.insufficientCredits);
  const [reason, ...wayOut] = notification.msg.split('。');
  return (
    <AnswerNotice
      isWarning
      title={title}
      // The cloud's reason may be the title's words.
      text={reason === title ? wayOut.join('。') : notification.msg}
    >
      <FailureActions sessionId={sessionId} isOfModel>
        {isOfTeam ? (
          <AdministrationButton team={billing?.teamId ?? ''} />
        ) : url ? (
          <Button size="xs" variant="outline" onClick={() => void desktopBridge.openExternal(url)}>
            {formatMessage(creditsExhaustedNotificationMessages.addCredits)}
            <ArrowUpRight aria-hidden />
          </Button>
        ) : (
          // What is bought there goes to the personal account.
          isCloud &&
          !billing?.teamId && (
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
