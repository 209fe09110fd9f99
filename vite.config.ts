import { fileURLToPath } from 'node:url';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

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

export default defineConfig(({ mode }) => ({
  base: './',
  plugins: [
    react(),
    tailwindcss(),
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
    client: { build: { rolldownOptions: { output: { assetFileNames } } } },
    main: core(
      [
        'main/app/start.ts',
        'main/files/office/officeWorker.ts',
        'main/files/history/historyWorker.ts',
      ],
      'es',
      '[name].js',
      mode === 'standin' ? [] : ['electron'],
    ),
    preload: core(['main/bridge/preload.ts'], 'cjs', 'preload.cjs', ['electron']),
  },
}));
