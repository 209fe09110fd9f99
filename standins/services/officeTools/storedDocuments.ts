/** The documents that a tool's account holds, kept from one start of the tool to the next. */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { OfficeToolName } from './contract.ts';

/**
 * A block has either `text` or `picture`; the latter is the name of a file in the `pictures`
 * folder.
 */
export interface Block {
  id: string;
  text?: string;
  /** The identifier of a picture that was sent. */
  picture?: string;
}

export interface StoredDocument {
  id: string;
  title: string;
  blocks: Block[];
}

/**
 * Six random bytes give 12 hexadecimal digits behind the kind.
 */
export const newId = (kind: string) => `${kind}${randomBytes(6).toString('hex')}`;

export const textBlock = (text: string): Block => ({ id: newId('blk'), text });

/**
 * What an account holds before its first save. `wps365` has no entry, as its documents stand in
 * wps365Documents.ts.
 */
const examples: Partial<Record<OfficeToolName, StoredDocument[]>> = {
  feishu: [
    {
      id: 'docxWeekly',
      title: '产品周报',
      blocks: [{ id: 'blkOpening', text: '本周新增 3 位客户。' }],
    },
    { id: 'docxPlan', title: '三季度计划', blocks: [{ id: 'blkPlan', text: '7 月完成试点。' }] },
  ],
  kdocs: [
    { id: 'kdocNotes', title: '会议纪要', blocks: [{ id: 'blkNotes', text: '下周一复盘。' }] },
    {
      id: 'kdocPrices',
      title: '报价单',
      blocks: [{ id: 'blkPrices', text: '标准版每年 1200 元。' }],
    },
  ],
};

/**
 * The tool is part of the name, so tools that share a folder keep separate lists.
 */
const fileOf = (folder: string, tool: OfficeToolName) => join(folder, `${tool}-documents.json`);

export function readDocuments(folder: string, tool: OfficeToolName): StoredDocument[] {
  const file = fileOf(folder, tool);
  // Callers change the list in place, so they get a copy and the examples stay intact. Once a file
  // exists it alone counts, so a deleted example does not come back.
  if (!existsSync(file)) return structuredClone(examples[tool] ?? []);
  return JSON.parse(readFileSync(file, 'utf8')) as StoredDocument[];
}

/**
 * Replaces the whole file, so `documents` must be the complete list and not just what changed.
 */
export function saveDocuments(
  folder: string,
  tool: OfficeToolName,
  documents: readonly StoredDocument[],
): void {
  // Whoever reads them meanwhile gets the old ones whole.
  const file = fileOf(folder, tool);
  writeFileSync(`${file}.new`, JSON.stringify(documents));
  renameSync(`${file}.new`, file);
}

const pictureFile = (folder: string, id: string) => join(folder, 'pictures', id);

/**
 * Returns the identifier under which `readPicture` finds the same bytes again.
 */
export function keepPicture(folder: string, bytes: Buffer): string {
  const id = newId('img');
  mkdirSync(join(folder, 'pictures'), { recursive: true });
  writeFileSync(pictureFile(folder, id), bytes);
  return id;
}

/** The very bytes that reached the service. */
export const readPicture = (folder: string, id: string): Buffer =>
  readFileSync(pictureFile(folder, id));
