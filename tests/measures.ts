/** A measured value; `tools/bench.ts` reads it from the line that `report` prints. */
export interface Figure {
  name: string;
  value: number;
  unit: string;
  /** The same measured where there is nothing but the platform, in the same run. */
  reference?: number;
  goal?: string | number;
}

export function report(
  name: string,
  value: number,
  unit: string,
  more: Pick<Figure, 'reference' | 'goal'> = {},
): void {
  const figure: Figure = { name, value, unit, ...more };
  console.log(JSON.stringify(figure));
}

export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? NaN;
}

/** No work takes so long, not even on a busy machine. */
const LONGEST_WAIT_MS = 300_000;

/** Watches work without a limit of its own: fails when it does not end, and says which it was. */
export async function inTime<Result>(what: string, work: Promise<Result>): Promise<Result> {
  const limit = Promise.withResolvers<never>();
  const fail = () => limit.reject(new Error(`Waited in vain for ${what}.`));
  const timer = setTimeout(fail, LONGEST_WAIT_MS);
  try {
    return await Promise.race([work, limit.promise]);
  } finally {
    clearTimeout(timer);
  }
}

/** Answers milliseconds. */
export async function measure(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
