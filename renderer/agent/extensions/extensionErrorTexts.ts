const LONGEST_SHORT_TEXT = 69;

/** The question to the agent behind the toast of an extension that failed. */
export function extensionErrorRecoverHint(errorText: string): string {
  return `Explain the following error: ${errorText}. This happened while trying to install an extension. Look out for issues where the extension attempted to execute something incorrectly, didn't exist, or there was trouble with the network configuration - VPNs often cause issues.`;
}

export function shortErrorText(errorText: string, fallback = 'Failed to add extension'): string {
  return errorText.length <= LONGEST_SHORT_TEXT ? errorText : fallback;
}
