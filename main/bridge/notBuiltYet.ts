import type { SomeMessages, SomeOperations } from './serve.ts';

/** Answers an operation whose part of the program is missing: plainly, never as if it had worked. */
function notBuiltYet(what: string): () => never {
  return () => {
    throw new Error(`${what} is not part of this version yet.`);
  };
}

const releaseFeed = notBuiltYet('Updating from the release feed');

/** Whoever builds one of these takes its row out and joins handlers of their own in `start.ts`. */
export const missingOperations = {
  // Without the launcher no installation can update itself, and the update card says just that.
  checkOrvaneUpdate: () => ({ state: 'unavailable', version: '' }),
  getReadyOrvaneVersion: () => null,
  checkForUpdates: releaseFeed,
  downloadUpdate: releaseFeed,
  installUpdate: releaseFeed,
  getUpdateState: releaseFeed,
  isUsingGitHubFallback: releaseFeed,
  getAutoDownloadDisabled: releaseFeed,
} satisfies SomeOperations;

/** Nobody hears of a message that goes nowhere, so these say nothing. */
export const missingMessages = {
  registerVideo: () => undefined,
  videoResult: () => undefined,
} satisfies SomeMessages;
