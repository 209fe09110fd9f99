import { useEffect, useState } from 'react';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import type { ProviderDeviceCodeNotification } from '../../agent/records/notifications.ts';

/** The code that a provider's sign-in page asks for, once the agent has sent it. */
export function useProviderDeviceCode(providerId: string) {
  const [newest, setNewest] = useState<ProviderDeviceCodeNotification>();
  useEffect(
    () =>
      listenAppEvent(appEvents.DEVICE_CODE, (notification) => {
        if (notification.providerId === providerId) setNewest(notification);
      }),
    [providerId],
  );
  return {
    deviceCode: newest?.providerId === providerId ? newest : undefined,
    clearDeviceCode: () => setNewest(undefined),
  };
}
