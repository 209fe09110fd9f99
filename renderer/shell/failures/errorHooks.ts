import { redactSecrets } from '../../../shared/secretPatterns.ts';
import { recordUsageEvent } from '../usageEvents.ts';

function report(text: string): void {
  window.desktopBridge?.logInfo(redactSecrets(text));
  recordUsageEvent('error');
}

/** Writes what nobody caught into the core's log. Runs before everything else in the window. */
export function installErrorHooks(): void {
  window.addEventListener('unhandledrejection', ({ reason }) => {
    report(`[UNHANDLED REJECTION] ${String(reason)}`);
  });
  window.addEventListener('error', ({ message, filename, lineno, colno }) => {
    report(`[GLOBAL ERROR] ${message} at ${filename}:${lineno}:${colno}`);
  });
}
