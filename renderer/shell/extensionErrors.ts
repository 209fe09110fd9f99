/** What the agent is asked when the user wants an extension's failure explained. */
export function extensionErrorRecoverHint(error: string): string {
  return (
    `Explain the following error: ${error}. This happened while trying to install an extension. ` +
    'Look out for issues where the extension attempted to execute something incorrectly, ' +
    "didn't exist, or there was trouble with the network configuration - VPNs often cause issues."
  );
}

/** The error itself when it fits a toast, else `fallback`. */
export function shortErrorText(error: string, fallback = 'Failed to add extension'): string {
  return error.length < 70 ? error : fallback;
}
