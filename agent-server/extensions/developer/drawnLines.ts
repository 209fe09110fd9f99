/** A longer line is no progress that is drawn again. */
const LONGEST_OPEN_LINE = 100_000;

/** What a terminal would show of a line in the end: after a return it is written over. */
function lastDrawn(line: string): string {
  let end = line.length;
  while (line[end - 1] === '\r') end -= 1;
  return end === 0 ? line : line.slice(line.lastIndexOf('\r', end - 1) + 1);
}

/** Takes a text in pieces and gives out its lines once they are whole. */
export class DrawnLines {
  /** The line that is still being written. */
  open = '';

  write(text: string): string {
    const all = this.open + text;
    const end = all.lastIndexOf('\n') + 1;
    const whole = all.slice(0, end);
    const drawn = whole.includes('\r') ? whole.split('\n').map(lastDrawn).join('\n') : whole;
    this.open = lastDrawn(all.slice(end));
    return this.open.length > LONGEST_OPEN_LINE ? drawn + this.end() : drawn;
  }

  end(): string {
    const { open } = this;
    this.open = '';
    return open;
  }
}
