import { fileURLToPath } from 'node:url';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { licences } from './tools/licences.ts';

/** Another folder lets two builds stand side by side. */
const folder = process.env['BUILD_FOLDER'] ?? 'dist';
const standIn = fileURLToPath(new URL('standins/desktop/electron.ts', import.meta.url));

const core = (input: string[], format: 'es' | 'cjs', file: string, external: string[]) => ({
  consumer: 'server' as const,
  resolve: { noExternal: true as const, external },
  build: {
    outDir: `${folder}/main`,
    emptyOutDir: false,
    copyPublicDir: false,
    target: 'node24',
    minify: false,
    rolldownOptions: {
      input,
      external,
      output: { format, entryFileNames: file, chunkFileNames: '[name]-[hash].js' },
    },
  },
});

/** The PDF library imports its picture decoders by their own names. */
const assetFileNames = ({ names }: { names: string[] }) =>
  names[0]?.endsWith('_nowasm_fallback.js')
    ? 'assets/[name][extname]'
    : 'assets/[name]-[hash][extname]';

const FIRST_SCREEN = 'first-screen';

/**
 * What every window loads comes in one file, and what the first screen adds in another, each with all
 * that it imports. The bundler by itself makes a hundred small files of it, whose requests take longer
 * than their code.
 */
const codeSplitting = {
  groups: [
    {
      name: 'window',
      test: /[\\/](renderer[\\/]main|root[\\/]QuickLauncher)\.tsx$/,
      priority: 1,
    },
    {
      name: FIRST_SCREEN,
      test: /[\\/](root[\\/]App|home[\\/]NewTaskHome|chat[\\/]PairSessionsHost)\.tsx$/,
    },
  ],
};

/** The window fetches and compiles the first screen while the entry, which asks for it, is still read. */
const fetchEarly: Plugin = {
  name: 'fetch-early',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler(_html, { bundle = {} }) {
      const chunks = Object.values(bundle).filter(({ type }) => type === 'chunk');
      const wanted = chunks.filter(({ name }) => name === FIRST_SCREEN);
      const files = JSON.stringify(wanted.map(({ fileName }) => `./${fileName}`));
      // The small box for a question needs none of them.
      const children = `if (!location.hash.startsWith('#/launcher')) for (const href of ${files}) document.head.append(Object.assign(document.createElement('link'), { rel: 'modulepreload', crossOrigin: '', href }));`;
      return [{ tag: 'script', children, injectTo: 'head-prepend' }];
    },
  },
};

const packages = licences();

export default defineConfig(({ mode }) => ({
  base: './',
  worker: { plugins: () => [packages] },
  plugins: [
    react(),
    tailwindcss(),
    fetchEarly,
    packages,
    mode === 'standin' && {
      name: 'desktop-stand-in',
      enforce: 'pre',
      applyToEnvironment: (environment) => environment.name === 'main',
      resolveId: (id) => (id === 'electron' ? standIn : null),
    },
  ],
  build: {
    outDir: `${folder}/renderer`,
    emptyOutDir: true,
    target: 'chrome140',
    assetsInlineLimit: 0,
  },
  builder: {},
  environments: {
    client: { build: { rolldownOptions: { output: { assetFileNames, codeSplitting } } } },
    main: core(
      ['main/app/start.ts', 'main/files/jobs/coreJobs.ts'],
      'es',
      '[name].js',
      mode === 'standin' ? [] : ['electron'],
    ),
    preload: core(['main/bridge/preload.ts'], 'cjs', 'preload.cjs', ['electron']),
  },
}));
