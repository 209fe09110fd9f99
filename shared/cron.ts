import { Cron } from 'croner';

/**
 * The first run after `from`, in the computer's time zone; null when none will ever come. Where a day
 * of month and a weekday are set, both must hold. A time that the change to summer time leaves out
 * comes right after the gap, a repeated one counts once, and what runs every hour runs in each real
 * one. Throws on a text that is no cron of five or six fields.
 */
export function nextCronRun(cron: string, from: Date): Date | null {
  // The library also knows names for whole expressions.
  if (cron.trim().startsWith('@')) throw new Error('Expected 5 or 6 fields');
  return new Cron(cron, { mode: '5-or-6-parts', domAndDow: true }).nextRun(from);
}
