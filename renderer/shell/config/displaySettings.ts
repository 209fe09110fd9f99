/*
 * Makes a store for each of three display settings. The first subscriber starts the reading and
 * the listening; after that, a change in this window or in another one makes the store read the
 * value from the core again.
 */
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import type { AppSettings } from '../../../shared/settings.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { followOtherWindows } from './otherWindows.ts';

/** A setting as it is now. All rows of all chats share one reading of it. */
function followSetting<Key extends 'responseStyle' | 'showThinking' | 'showPricing'>(
  key: Key,
  event: 'responseStyleChanged' | 'showThinkingChanged' | 'showPricingChanged',
): Store<AppSettings[Key] | undefined> {
  // A failed reading leaves the last value in place, or undefined when there was none.
  const store = createStore<AppSettings[Key] | undefined>(undefined);
  let isFollowing = false;
  const read = async () => {
    try {
      store.set(await desktopBridge.getSetting(key));
    } catch (error) {
      console.warn(`Failed to read the setting ${key}:`, error);
    }
  };
  return {
    ...store,
    subscribe(listener) {
      // The flag is never reset, so later subscribers add no further listeners, and the setting is
      // followed even when all have left. Reading the store without subscribing does not start it.
      if (!isFollowing) {
        isFollowing = true;
        listenAppEvent(event, () => void read());
        followOtherWindows('appSettings', read);
        void read();
      }
      return store.subscribe(listener);
    },
  };
}

/** Nothing until the core has answered. */
export const responseStyle = followSetting('responseStyle', appEvents.RESPONSE_STYLE_CHANGED);
export const showThinking = followSetting('showThinking', appEvents.SHOW_THINKING_CHANGED);
export const showPricing = followSetting('showPricing', appEvents.SHOW_PRICING_CHANGED);
