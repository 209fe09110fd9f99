import { ArrowUpRight, TriangleAlert } from 'lucide-react';
import type { SystemNotificationPart } from '../../agent/message.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { topUpUrlOf } from './topUpUrl.ts';

const creditsExhaustedNotificationMessages = defineMessages({
  insufficientCredits: {
    id: 'creditsExhaustedNotification.insufficientCredits',
    defaultMessage: 'Insufficient Credits',
  },
  addCredits: { id: 'creditsExhaustedNotification.addCredits', defaultMessage: 'Add credits' },
});

/** Says that the account has nothing left to answer with. */
export function CreditsNotice({ notification }: { notification: SystemNotificationPart }) {
  const { formatMessage } = useIntl();
  const url = topUpUrlOf(notification.data);
  return (
    <section className="flex items-start gap-2.5 rounded-lg border border-border-warning/55 bg-attention px-3 py-2.5 text-sm">
      <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-text-warning" />
      <div className="min-w-0 flex-1">
        <b>{formatMessage(creditsExhaustedNotificationMessages.insufficientCredits)}</b>
        <p className="text-text-secondary">{notification.msg}</p>
      </div>
      {url && (
        <Button size="xs" variant="outline" onClick={() => void desktopBridge.openExternal(url)}>
          {formatMessage(creditsExhaustedNotificationMessages.addCredits)}
          <ArrowUpRight aria-hidden />
        </Button>
      )}
    </section>
  );
}
