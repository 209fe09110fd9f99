import { broadcastEvent } from '../bridge/events.ts';
import { redactSecrets } from '../../shared/secretPatterns.ts';
import { describeError } from '../lib/errorTexts.ts';
import { mainLog } from '../lib/log.ts';

function broadcastFatalError(error: Error): void {
  broadcastEvent('fatal-error', [error.message || 'An unexpected error occurred']);
}

/** An installed program has no console. */
function logFatalError(kind: string, thrown: unknown): void {
  mainLog.error(`${kind}:`, redactSecrets(describeError(thrown)));
}

/** A failure that nobody caught is shown; the program goes on. */
export function reportUncaughtErrors(): void {
  // The terminal that the program was started from may close; its lines then go nowhere.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);
  process.on('uncaughtException', (error) => {
    logFatalError('Uncaught Exception', error);
    broadcastFatalError(error);
  });
  process.on('unhandledRejection', (reason) => {
    logFatalError('Unhandled Rejection', reason);
    broadcastFatalError(reason instanceof Error ? reason : new Error(String(reason)));
  });
}
