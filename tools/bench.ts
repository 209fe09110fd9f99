import { spawn } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Figure } from '../tests/measures.ts';
import { buildWhatIsStale } from './build.ts';

const folder = join(import.meta.dirname, '..', 'tests', 'bench');

const round = (value: number) => Number(value.toPrecision(3));

function describe({ name, value, unit, reference, goal }: Figure): string {
  const ratio = reference ? ` = ${round(value / reference)} × ${round(reference)} ${unit}` : '';
  const aim = goal === undefined ? '' : `   (goal: ${goal})`;
  return `  ${name.padEnd(52)} ${round(value)} ${unit}${ratio}${aim}`;
}

/** Each program prints its figures as lines of JSON; everything else it says is passed on. */
async function run(file: string): Promise<boolean> {
  console.log(`\n${basename(file, '.ts')}`);
  const program = spawn(process.execPath, [file], { stdio: ['ignore', 'pipe', 'inherit'] });
  const ended = new Promise<boolean>((resolve) => {
    program.on('exit', (code) => resolve(code === 0));
  });
  for await (const line of createInterface({ input: program.stdout })) {
    try {
      console.log(describe(JSON.parse(line) as Figure));
    } catch {
      console.log(line);
    }
  }
  return ended;
}

buildWhatIsStale();
const wanted = process.argv.slice(2);
/** Take so long that they only run when they are named. */
const onRequest = ['leaks'];
const programs = readdirSync(folder)
  .filter((name) => name.endsWith('.ts'))
  .map((name) => basename(name, '.ts'))
  .filter((name) => (wanted.length > 0 ? wanted.includes(name) : !onRequest.includes(name)));
for (const name of programs) {
  if (!(await run(join(folder, `${name}.ts`)))) process.exitCode = 1;
}
