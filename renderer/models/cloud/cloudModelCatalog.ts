import type { ModelPrice } from '../../../shared/cloudCatalogs.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { createStore } from '../../lib/store.ts';
import { type CloudModelSettings, listCloudModelSettings } from './cloudModelSettings.ts';

interface CloudModelCatalog {
  settings: readonly CloudModelSettings[];
  /** Why there are no settings; empty while all is well. */
  failure: string;
  prices: ReadonlyMap<string, ModelPrice>;
}

/** What the cloud said of its models when it was last asked; every picker draws from it. */
export const cloudModelCatalog = createStore<CloudModelCatalog>({
  settings: [],
  failure: '',
  prices: new Map(),
});

let newestRefresh = 0;

/** Old values stay until the new ones are there, and when they cannot be read. */
export async function refreshCloudModelCatalog(): Promise<void> {
  const refresh = ++newestRefresh;
  const [settings, prices] = await Promise.allSettled([
    listCloudModelSettings(),
    desktopBridge.orvaneGetModelPrices(),
  ]);
  if (refresh !== newestRefresh) return;
  const known = cloudModelCatalog.get();
  cloudModelCatalog.set({
    settings: settings.status === 'fulfilled' ? settings.value : known.settings,
    failure: settings.status === 'fulfilled' ? '' : getErrorMessage(settings.reason),
    prices:
      prices.status === 'fulfilled'
        ? new Map(prices.value.map((price) => [price.modelName, price]))
        : known.prices,
  });
}

/** Takes over the list that a save answered; one that was asked for before it is out of date. */
export function setCloudModelSettings(settings: readonly CloudModelSettings[]): void {
  newestRefresh += 1;
  cloudModelCatalog.set({ ...cloudModelCatalog.get(), settings, failure: '' });
}
