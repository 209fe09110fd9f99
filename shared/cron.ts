import { Cron } from 'croner';

/**
 * The first run after `from`, in the computer's time zone; null when none will ever come. Where a day
 * of month and a weekday are set, both must hold. Throws on a text that is no cron of five or six
 * fields.
 */
export function nextCronRun(cron: string, from: Date): Date | null {
  return new Cron(cron, { mode: '5-or-6-parts', domAndDow: true }).nextRun(from);
}
