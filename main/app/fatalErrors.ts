import { broadcastEvent } from '../bridge/events.ts';
import { describeError } from '../lib/errorTexts.ts';

/** Shows every window's screen for errors that nothing can be done about. */
function broadcastFatalError(error: Error): void {
  broadcastEvent('fatal-error', [error.message || 'An unexpected error occurred']);
}

/** A failure that nobody caught is shown; the program goes on. */
export function reportUncaughtErrors(): void {
  // The terminal that the program was started from may close; its lines then go nowhere.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);
  process.on('uncaughtException', (error) => {
    console.error('Uncaught Exception:', describeError(error));
    broadcastFatalError(error);
  });
  process.on('unhandledRejection', (reason) => {
    console.error('Unhandled Rejection:', describeError(reason));
    broadcastFatalError(reason instanceof Error ? reason : new Error(String(reason)));
  });
}
