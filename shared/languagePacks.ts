/** A syntax checker that is downloaded on request: one CommonJS script, compressed with gzip. */
export interface LanguagePack {
  readonly kind: string;
  readonly title: string;
  readonly extensions: readonly string[];
  /** Counted in bytes. */
  readonly size: number;
  /** SHA-256: nothing else is ever run. */
  readonly digest: string;
}

/** Sizes and digests are written by `tools/language-packs/build.ts`. */
export const languagePacks: readonly LanguagePack[] = [
  {
    kind: 'script',
    title: '脚本与 Vue',
    extensions: ['vue', 'js', 'jsx', 'ts', 'tsx', 'mjs', 'cjs'],
    size: 89_477,
    digest: 'c2a1f9f98252346d642d91f4b7f2dcefa13a496e690dcd3c7b90d4a85f45ed6f',
  },
  {
    kind: 'web',
    title: '网页与样式',
    extensions: ['html', 'htm', 'css', 'scss', 'less'],
    size: 223_780,
    digest: 'c52a69c76e8a8f2bcb470922db4c2af93b66816752d2bfc2b31ef391871c76c5',
  },
  {
    kind: 'data',
    title: '配置文件',
    extensions: ['json', 'yaml', 'yml'],
    size: 37_578,
    digest: '255fb2954fc636adfe5875a1eded609d808bf9065789b81586b3dea4e0d702a7',
  },
];

export function findLanguagePack(extension: string): LanguagePack | undefined {
  return languagePacks.find(({ extensions }) => extensions.includes(extension));
}
