import { useEffect, useEffectEvent } from 'react';

/** What parts of the page do when others far from them ask for it, such as to open their menu. */
export function createOffers() {
  const offers = new Map<string, () => void>();
  return {
    /** False when nobody offers it for this key now. */
    ask(key: string): boolean {
      const offer = offers.get(key);
      offer?.();
      return offer !== undefined;
    },
    /** Without a key nothing is offered. */
    useOffer(key: string | null | undefined, act: () => void): void {
      const latest = useEffectEvent(act);
      useEffect(() => {
        if (!key) return undefined;
        offers.set(key, () => latest());
        return () => void offers.delete(key);
      }, [key]);
    },
  };
}
