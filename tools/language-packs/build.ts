/**
 * Builds the syntax check packs and writes their sizes and digests into the program's table. Run by
 * hand in this folder, `npm ci && npm run build`, and commit what changed: another Vite or zlib may
 * give other bytes, and a released program accepts only those it was built with.
 */
import { hash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { build, type Rolldown } from 'vite';
import { languagePacks } from '../../shared/languagePacks.ts';

const root = join(import.meta.dirname, '..', '..');
const tableFile = join(root, 'shared', 'languagePacks.ts');
const packFolder = join(root, 'standins', 'cloud', 'packs');

/** One CommonJS script, and the licences of what it holds. */
async function bundle(kind: string): Promise<{ code: string; licences: string }> {
  const { output } = (await build({
    root: import.meta.dirname,
    configFile: false,
    logLevel: 'error',
    ssr: { noExternal: true },
    build: {
      ssr: join('checkers', `${kind}.js`),
      write: false,
      minify: true,
      license: true,
      emitAssets: true,
      target: 'es2022',
      rolldownOptions: { output: { format: 'cjs', codeSplitting: false } },
    },
  })) as Rolldown.RolldownOutput;
  const licences = output.find((file) => file.type === 'asset');
  if (!licences) throw new Error(`The licences of the ${kind} pack are missing.`);
  return { code: output[0].code, licences: String(licences.source) };
}

let table = readFileSync(tableFile, 'utf8');
rmSync(packFolder, { recursive: true, force: true });
mkdirSync(packFolder);
for (const { kind } of languagePacks) {
  const { code, licences } = await bundle(kind);
  const pack = gzipSync(code, { level: 9 });
  const digest = hash('sha256', pack);
  writeFileSync(join(packFolder, `${digest}.bin`), pack);
  writeFileSync(join(packFolder, `${kind}.licences.txt`), licences);
  const size = pack.length.toLocaleString('en').replaceAll(',', '_');
  const row = new RegExp(`(kind: '${kind}',[^]*?size: )[\\d_]+([^]*?digest: ')\\w*`);
  table = table.replace(row, (_row, start, middle) => start + size + middle + digest);
  console.log(kind, size, digest);
}
writeFileSync(tableFile, table);
