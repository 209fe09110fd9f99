/** What the user notes about an account. It stays on this computer, apart for each space. */
import { cutText } from '../../../shared/cutText.ts';
import { anyMap } from '../../agent/records/zod.ts';
import type { OpsSpace } from './accountDirectory.ts';
import type { OpsAccountRow } from './opsAccounts.ts';
import { storeText } from '../../lib/localTexts.ts';

export const opsProfileFields = {
  alias: '账号别名',
  brand: '品牌',
  owner: '负责人',
  tags: '标签',
  position: '业务定位',
  audience: '目标受众',
  preference: '内容偏好',
  avoid: '禁用词',
} as const;
export type OpsProfileField = keyof typeof opsProfileFields;
export type OpsProfileNotes = Readonly<Partial<Record<OpsProfileField, string>>>;

export const LONGEST_NOTE = 160;

export const opsFieldNames = Object.keys(opsProfileFields) as OpsProfileField[];

const opsNotesKey = (space: OpsSpace, row: OpsAccountRow): string =>
  `orvane:ops-notes:${JSON.stringify([space.key, row.key])}`;

/** Empty when there are none or they cannot be read. */
export function readOpsProfileNotes(space: OpsSpace, row: OpsAccountRow): OpsProfileNotes {
  try {
    const stored = anyMap.parse(JSON.parse(localStorage.getItem(opsNotesKey(space, row)) ?? '{}'));
    return Object.fromEntries(
      opsFieldNames.flatMap((name) => {
        const text = stored[name];
        return typeof text === 'string' ? [[name, cutText(text, LONGEST_NOTE)]] : [];
      }),
    );
  } catch {
    return {};
  }
}

/** Fails when the storage does not take them. */
export function saveOpsProfileNotes(
  space: OpsSpace,
  row: OpsAccountRow,
  read: (name: OpsProfileField) => string,
): void {
  const notes = opsFieldNames.map((name) => [name, cutText(read(name).trim(), LONGEST_NOTE)]);
  storeText(opsNotesKey(space, row), JSON.stringify(Object.fromEntries(notes)));
}
