import type { MethodTable } from '../../contracts.ts';
import type { Providers } from '../directory.ts';
import { customProviderMethods } from './customProviderMethods.ts';
import { defaultModelMethods } from './defaultModelMethods.ts';
import { providerConfigMethods } from './providerConfigMethods.ts';
import { providerListMethods } from './providerListMethods.ts';
import { providerSecretMethods } from './providerSecretMethods.ts';

export const providerMethods = (providers: Providers): MethodTable => ({
  ...providerListMethods(providers),
  ...providerConfigMethods(providers),
  ...customProviderMethods(providers),
  ...providerSecretMethods(providers),
  ...defaultModelMethods(providers),
});
