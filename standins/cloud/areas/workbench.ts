/*
 * Tells the workbench which chat models there are and which space is billed, as billingOf finds it
 * for the account. The device actions and those of the phone conversations join the same area
 * under their own names.
 */
import { chatModelsOf } from '../catalogs.ts';
import type { Area, Service } from '../contract.ts';
import { billingOf } from '../enterprise/billing.ts';
import { phoneConversations } from '../phone/conversations.ts';
import { deviceActions } from '../phone/devices.ts';

export function workbenchArea(service: Service): Area {
  return {
    models: ({ account }) => {
      const { teamId, name, blocked } = billingOf(service, account);
      return {
        spaceId: teamId,
        blocked,
        durableChat: true,
        durableHistory: true,
        transientMaterial: true,
        billingName: name,
        models: chatModelsOf(service).map(({ id }) => ({ id })),
      };
    },
    ...deviceActions(service),
    ...phoneConversations(service).actions,
  };
}
