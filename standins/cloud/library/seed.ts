/*
 * Fills the library of the demo account once with sample files, and offers a control route that
 * adds a chosen number of small text files to an account. Both ways write the bytes under a new
 * id, put a record with the same id into the space and then save the state. The samples are read
 * from disk or generated at the time of seeding.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ok, Refusal, type Route, type Service, textOf } from '../contract.ts';
import { type Account, DEMO_ID } from '../state.ts';
import { makeAgreement } from './make/agreement.ts';
import { deskPicture } from '../pictures.ts';
import { emptySpace, newId, type Space, type StoredFile } from './spaces.ts';

const DAY_MS = 86_400_000;

/** Files without a folder lie in the root. The newest comes first. */
const seedFiles: { name: string; folder?: string; read: () => Buffer | Promise<Buffer> }[] = [
  { name: '欢迎使用资料库.md', read: () => readSeed('welcome.md') },
  { name: '周会记录.txt', read: () => readSeed('meeting.txt') },
  { name: '六月订单明细.csv', read: () => readSeed('orders.csv') },
  {
    name: '上半年销售汇总.xlsx',
    // The import waits until the file is read, so loading this module does not load the workbook
    // library with it.
    read: async () => {
      const { makeSales } = await import('./make/sales.ts');
      return makeSales(readSeed('orders.csv').toString());
    },
  },
  {
    name: '采购合同（示例）.docx',
    folder: '合同',
    read: async () => (await import('./make/contract.ts')).makeContract(),
  },
  { name: '保密协议（示例）.pdf', folder: '合同', read: makeAgreement },
  {
    name: '新品介绍.pptx',
    folder: '素材',
    read: async () => (await import('./make/launch.ts')).makeLaunch(),
  },
  { name: '产品主图.png', folder: '素材', read: deskPicture },
];

/**
 * The closures above may use this constant before its line, because they run only when the library
 * is seeded.
 */
const readSeed = (name: string) => readFileSync(join(import.meta.dirname, 'files', name));

export async function seedLibrary(service: Service, account: Account, space: Space): Promise<void> {
  const { state, files, now } = service;
  const seeded = state.section('seeded', { library: false });
  // Once the flag is set, later calls do nothing, even if the files have been deleted since.
  if (account.id !== DEMO_ID || seeded.library) return;
  // All bytes are ready before anything is stored: if one maker fails, the flag stays unset and a
  // later call can try again.
  const made = await Promise.all(
    seedFiles.map(async ({ read, ...file }) => ({ ...file, bytes: await read() })),
  );
  // Another request may have done it meanwhile.
  if (seeded.library) return;
  // There is no `await` between the check above and this line, so two calls at once cannot both
  // get past it.
  seeded.library = true;
  const folders = ['合同', '素材'].map((name) => ({ id: newId(), name, parentId: null }));
  space.folders.push(...folders);
  for (const [index, { name, folder, bytes }] of made.entries()) {
    const id = newId();
    const folderId = folders.find((known) => known.name === folder)?.id ?? null;
    files.write(id, bytes);
    // The first file is one day old and the eighth is eight days old, which keeps the list newest
    // first.
    const createdAt = now() - (index + 1) * DAY_MS;
    space.files.push({ id, name, size: bytes.length, folderId, createdAt });
  }
  state.save();
}

/** Tests and benches fill a library by this: `count` small files for an account. */
export function libraryRoutes({ state, files, now }: Service): Route[] {
  return [
    {
      method: 'POST',
      path: /^\/__control\/library-files$/,
      credential: 'control',
      answer: ({ body }) => {
        const account = state.findAccount(textOf(body['username']));
        if (!account) throw new Refusal(404, '没有这个账号。');
        const { files: held } = state.section('library', emptySpace(), account);
        // A count that is not a number becomes NaN, which `Array.from` takes as length 0. Files in
        // a batch lie one minute apart, the first being the newest.
        const made = Array.from({ length: Number(body['count']) }, (_, index): StoredFile => {
          const id = newId();
          const bytes = Buffer.from(`第 ${index + 1} 份示例资料。\n`);
          files.write(id, bytes);
          const name = `示例资料 ${String(index + 1).padStart(4, '0')}.md`;
          return {
            id,
            name,
            size: bytes.length,
            folderId: null,
            createdAt: now() - index * 60_000,
          };
        });
        held.push(...made);
        state.save();
        return ok({ count: made.length });
      },
    },
  ];
}
