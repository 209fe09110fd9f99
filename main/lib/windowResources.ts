type Release = () => void;

const owned = new Map<number, Set<Release>>();

/**
 * Notes how to free something that a window owns; it runs when the window closes. Returns a
 * function that frees it earlier.
 */
export function ownForWindow(windowId: number, release: Release): Release {
  const releases = owned.get(windowId) ?? new Set();
  owned.set(windowId, releases);
  const releaseOnce = () => {
    if (releases.delete(releaseOnce)) release();
  };
  releases.add(releaseOnce);
  return releaseOnce;
}

/** Frees everything the window owns, in the order in which it was noted. */
export function releaseWindowResources(windowId: number): void {
  const releases = owned.get(windowId);
  owned.delete(windowId);
  for (const release of releases ?? []) {
    try {
      release();
    } catch (error) {
      // The rest must be freed all the same.
      console.error('Failed to free what a closed window owned:', error);
    }
  }
}
