import type { ToolCallContext } from '../../contracts.ts';
import { DrawnLines } from './drawnLines.ts';
import { OutputDecoder } from './outputDecoder.ts';
import type { OutputFile } from './outputFile.ts';

export type Stream = 'stdout' | 'stderr';

/** An output up to this length is returned whole. */
const HEAD_LIMIT = 15_000;
const TAIL_LIMIT = 25_000;
/** Only the ends of a long output enter the conversation: each later request pays for them. */
const START_LIMIT = 4_000;
const END_LIMIT = 12_000;

/** What the user sees while the command runs: so much at once, then its latest lines at times. */
const LIVE_LIMIT = 200_000;
const LIVE_STEP_MS = 100;
const LATEST_LIMIT = 2_000;
const LATEST_STEP_MS = 2_000;

/** Whole lines only: a secret cut in two would not be recognised. */
function latestLines(text: string): string {
  if (text.length <= LATEST_LIMIT) return text;
  const lineEnd = text.search(/[\r\n]/);
  return lineEnd < 0 ? '' : `\n…\n${text.slice(lineEnd + 1)}`;
}

/**
 * Gathers a command's output within bounds and reports it while it comes. What is too long to be
 * returned, or comes later, goes into a file.
 */
export class CommandOutput {
  readonly #notify: ToolCallContext['notify'];
  readonly #decoders = { stdout: new OutputDecoder(), stderr: new OutputDecoder() };
  readonly #lines = { stdout: new DrawnLines(), stderr: new DrawnLines() };
  #head = '';
  #tail = '';
  #dropped = 0;
  readonly #createFile: () => OutputFile;
  #file: OutputFile | undefined;
  #isShown = true;
  #sequence = 0;
  #live: { stream: Stream; output: string }[] = [];
  #liveLength = 0;
  /** What came beyond the limit since the last report; longer than `LATEST_LIMIT` when cut. */
  #latest = '';
  #timer: NodeJS.Timeout | undefined;

  constructor(notify: ToolCallContext['notify'], createFile: () => OutputFile) {
    this.#notify = notify;
    this.#createFile = createFile;
  }

  add(stream: Stream, bytes: Buffer): void {
    const output = this.#decoders[stream].write(bytes);
    if (output === '') return;
    this.#keep(this.#lines[stream].write(output));
    if (this.#isShown) this.#show(stream, output);
  }

  /** Sends what is still waiting; nothing is reported afterwards. */
  hide(): void {
    if (this.#live.length > 0) this.#send();
    clearTimeout(this.#timer);
    this.#isShown = false;
  }

  /** Names the file that has what came so far, and takes what still comes. */
  goOnInFile(): string {
    this.#file ??= this.#openFile();
    this.#file.write();
    return this.#file.path ?? 'nowhere: no file could be created';
  }

  /** Stands on a line of its own. */
  note(text: string): void {
    for (const lines of Object.values(this.#lines)) if (lines.open) this.#keep(`${lines.end()}\n`);
    this.#keep(`${text}\n`);
  }

  end(): void {
    for (const stream of ['stdout', 'stderr'] as const) {
      const lines = this.#lines[stream];
      this.#keep(lines.write(this.#decoders[stream].end()) + lines.end());
    }
    this.#file?.close();
  }

  text(): string {
    if (this.#dropped === 0) return this.#head + this.#tail + this.#open;
    const path = this.#file?.path;
    const start = path ? this.#head.slice(0, START_LIMIT) : this.#head;
    const end = path ? this.#tail.slice(-END_LIMIT) : this.#tail;
    const kept = this.#head.length + this.#tail.length;
    const leftOut = this.#dropped + kept - start.length - end.length;
    const share = this.#file?.isWhole ? 'the whole output' : 'more of its start and end';
    const place = path ? `; ${share} is in ${path}` : '';
    return `${start}\n[… ${leftOut} characters left out${place} …]\n${end}${this.#open}`;
  }

  get #open(): string {
    return this.#lines.stdout.open + this.#lines.stderr.open;
  }

  #openFile(): OutputFile {
    const file = this.#createFile();
    file.add(this.#head + this.#tail, this.#open);
    return file;
  }

  #keep(output: string): void {
    const room = HEAD_LIMIT - this.#head.length;
    if (room > 0) this.#head += output.slice(0, room);
    this.#tail += output.slice(Math.max(room, 0));
    const excess = this.#tail.length - TAIL_LIMIT;
    if (this.#file) this.#file.add(output, this.#open);
    else if (excess > 0) this.#file = this.#openFile();
    if (excess <= 0) return;
    this.#dropped += excess;
    this.#tail = this.#tail.slice(excess);
  }

  #show(stream: Stream, output: string): void {
    const shown = output.slice(0, Math.max(0, LIVE_LIMIT - this.#liveLength));
    this.#liveLength += output.length;
    const last = this.#live.at(-1);
    if (last?.stream === stream) last.output += shown;
    else if (shown !== '') this.#live.push({ stream, output: shown });
    this.#latest = (this.#latest + output.slice(shown.length)).slice(-LATEST_LIMIT - 1);
    const wait = shown === '' ? LATEST_STEP_MS : LIVE_STEP_MS;
    this.#timer ??= setTimeout(() => this.#send(), wait);
  }

  #send(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const latest = latestLines(this.#latest);
    if (latest !== '') this.#live.push({ stream: 'stdout', output: latest });
    const truncated = this.#liveLength > LIVE_LIMIT;
    this.#sequence += 1;
    this.#notify({
      type: 'live_output',
      params: { sequence: this.#sequence, chunks: this.#live, truncated },
    });
    this.#live = [];
    this.#latest = '';
  }
}
