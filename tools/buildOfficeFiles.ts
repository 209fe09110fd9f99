import { join, parse } from 'node:path';
import { build } from 'vite';
import { toolsLayout } from '../shared/toolsFolder.ts';
import { licences } from './licences.ts';

const root = join(import.meta.dirname, '..');

/** Bundles what writes new Office files, which the core loads with the first one that it makes. */
export async function buildOfficeFiles(folder = join(root, 'src', 'bin')): Promise<void> {
  const { dir, base } = parse(join(folder, toolsLayout(process.platform).officeFiles));
  await build({
    root,
    configFile: false,
    plugins: [licences('office-files')],
    logLevel: 'error',
    ssr: { noExternal: true, target: 'node' },
    build: {
      ssr: 'shared/office/make/plainFiles.ts',
      outDir: dir,
      emptyOutDir: false,
      copyPublicDir: false,
      target: 'node24',
      minify: true,
      rolldownOptions: { output: { format: 'es', entryFileNames: base } },
    },
  });
}

if (import.meta.main) await buildOfficeFiles();
