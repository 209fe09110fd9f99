import { redactSecrets } from '../../../shared/secretPatterns.ts';

/** Colours, cursor movements and window titles, as programs send them to a terminal. */
const TERMINAL_CODES =
  // oxlint-disable-next-line no-control-regex -- that is what they are
  /\u001b(?:\[[0-?]*[ -/]*[@-~]|\][^\u0007\u001b]{0,1000}(?:\u0007|\u001b\\)|[@-Z\\^_])/g;

/** A line that a program wrote over, such as that of a progress bar, reads as it did at last. */
function lastState(line: string): string {
  return line.slice(line.lastIndexOf('\r', line.length - 2) + 1);
}

/** What a program has printed, as a person would see it, without secrets. */
export function printedText(text: string): string {
  const plain = text.replace(TERMINAL_CODES, '');
  const lines = plain.includes('\r') ? plain.split(/\r?\n/).map(lastState).join('\n') : plain;
  return redactSecrets(lines);
}
