import { chatModelsOf } from '../catalogs.ts';
import type { Area, Service } from '../contract.ts';

export function workbenchArea(service: Service): Area {
  return {
    models: () => ({
      spaceId: null,
      blocked: false,
      durableChat: false,
      durableHistory: false,
      transientMaterial: false,
      billingName: '个人空间',
      models: chatModelsOf(service).map(({ id }) => ({ id })),
    }),
  };
}
