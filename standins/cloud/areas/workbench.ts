import { chatModelsOf } from '../catalogs.ts';
import type { Area, Service } from '../contract.ts';
import { billingOf } from '../enterprise/billing.ts';

export function workbenchArea(service: Service): Area {
  return {
    models: ({ account }) => {
      const { teamId, name, blocked } = billingOf(service, account);
      return {
        spaceId: teamId,
        blocked,
        durableChat: false,
        durableHistory: false,
        transientMaterial: false,
        billingName: name,
        models: chatModelsOf(service).map(({ id }) => ({ id })),
      };
    },
  };
}
