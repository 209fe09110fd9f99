import { lookupByExtension } from './byExtension.ts';

const findLanguage = lookupByExtension({
  vue: 'vue',
  javascript: 'js jsx mjs cjs',
  typescript: 'ts tsx',
  python: 'py',
  java: 'java',
  go: 'go',
  rust: 'rs',
  css: 'css',
  scss: 'scss',
  less: 'less',
  html: 'html htm',
  xml: 'xml',
  sql: 'sql',
  json: 'json jsonl',
  yaml: 'yaml yml',
  ini: 'ini toml',
  shell: 'sh',
  cpp: 'c cpp h hpp',
  csharp: 'cs',
  ruby: 'rb',
  php: 'php',
});

/** The language in which the code editor shows a file; empty for a file that is no code. */
export const codeLanguageForPath = (name: string): string => findLanguage(name) ?? '';

export const hasCodeLanguage = (name: string): boolean => codeLanguageForPath(name) !== '';
