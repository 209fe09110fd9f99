/*
 * Packs a small demo tool kit as a zip and names it by the hash of its bytes.
 */
import { hash } from 'node:crypto';

const script = "console.log('这是演示用的工具包，不会发布任何内容。');\n";

const files = [
  ...['xhs', 'wx', 'dy'].flatMap((platform) => [
    [`${platform}-creator/SKILL.md`, `# 演示工具\n\n运行 \`node bin/${platform}.js\`。\n`],
    [`${platform}-creator/bin/${platform}.js`, script],
    [`${platform}-creator/lib/publish.js`, script],
  ]),
  ...['playwright-core', 'qrcode'].map((name) => [
    `node_modules/${name}/package.json`,
    JSON.stringify({ name, version: '0.0.0', description: '演示用的空壳' }),
  ]),
];

/** The same bytes at every start: their hash names the folder into which they are installed. */
async function pack(): Promise<{ path: string; bytes: Buffer }> {
  const { default: JSZip } = await import('jszip');
  const archive = new JSZip();
  // A zip stores a time for each entry, so a fixed date is needed for the hash to stay the same.
  // Folder entries are left out, as they would bring times of their own.
  const fixed = { date: new Date(Date.UTC(2026, 0, 1)), createFolders: false };
  for (const [name = '', text = ''] of files) archive.file(name, text, fixed);
  const bytes = await archive.generateAsync({ type: 'nodebuffer', compression: 'STORE' });
  const name = `media-operations-${hash('sha256', bytes)}.zip`;
  return { path: `/orvane/updates/win-x64/skills/${name}`, bytes };
}

/**
 * Keeps the promise rather than the result, so calls made during packing share one run.
 */
let packed: ReturnType<typeof pack> | undefined;
export const mediaPackage = () => (packed ??= pack());
