/** Pieces of Markdown that an account has imported on this computer, to be added to messages. */
import { useMemo, useSyncExternalStore } from 'react';
import { useProfileOwner } from '../../account/profileOwner.ts';
import { createStore } from '../../lib/store.ts';
import { storeText } from '../../lib/localTexts.ts';

export interface PromptSkill {
  readonly name: string;
  readonly instructions: string;
}

const LONGEST_NAME = 64;
const LONGEST_INSTRUCTIONS = 3_000;
const LONGEST_FILE = 16_384;

/** What must not be kept in the clear or could hide in a text: keys, control and direction signs. */
const credentialPattern = new RegExp(
  [
    String.raw`[\u0000-\u0008\u000b\u000c\u000e-\u001f\u202a-\u202e\u2066-\u2069]`,
    String.raw`-----BEGIN [a-z\d ]{0,40}PRIVATE KEY`,
    String.raw`\b(?:sk-[\w-]{16,}|AKIA[a-z\d]{16}|gh[opsu]_[a-z\d]{30,})\b`,
    String.raw`\b(?:api[_-]?key|password|authorization|access[_-]?token) *[:=] *[^\s]{6}`,
  ].join('|'),
  'i',
);

const storageKey = (owner: string) => `orvane:prompt-skills:v1:${owner}`;

/**
 * Guards both what is written and what is read back, so a stricter rule here also makes lists that
 * are already stored unreadable. Name and text are joined for the pattern, which covers both in
 * one test.
 */
export function isValidPromptSkill(skill: unknown): skill is PromptSkill {
  const { name, instructions } = (skill ?? {}) as Partial<Record<keyof PromptSkill, unknown>>;
  return (
    typeof name === 'string' &&
    typeof instructions === 'string' &&
    name.trim() !== '' &&
    instructions.trim() !== '' &&
    name.length <= LONGEST_NAME &&
    instructions.length <= LONGEST_INSTRUCTIONS &&
    !/[\r\n]/.test(name) &&
    !credentialPattern.test(`${name}\n${instructions}`)
  );
}

/**
 * Nothing stored means no skills, but a single invalid entry rejects the whole list.
 */
function parseStored(stored: string | null): readonly PromptSkill[] {
  const skills: unknown = JSON.parse(stored ?? '[]');
  if (Array.isArray(skills) && skills.every(isValidPromptSkill)) return skills;
  throw new Error('本机技能数据格式有误。');
}

export function readPromptSkills(owner: string): readonly PromptSkill[] {
  if (!owner) throw new Error('请先登录。');
  return parseStored(localStorage.getItem(storageKey(owner)));
}

/**
 * Counts the writes of this window. The browser sends `storage` events only to other windows, so
 * without it the window that made the change would not notice.
 */
const changes = createStore(0);

/** Adds a skill, or removes the one of this name. */
export function writePromptSkills(owner: string, change: PromptSkill | string): void {
  // Reading first means that a missing owner or a damaged list throws before anything is
  // overwritten.
  const skills = readPromptSkills(owner);
  if (typeof change !== 'string') {
    if (!isValidPromptSkill(change)) throw new Error('技能内容无效。');
    if (skills.some(({ name }) => name === change.name)) {
      throw new Error('本机已有同名技能，请先重命名或移除旧技能。');
    }
  }
  // Removing an unknown name leaves the list as it was. An added skill is copied field by field,
  // so that further properties are not stored.
  const changed =
    typeof change === 'string'
      ? skills.filter(({ name }) => name !== change)
      : [...skills, { name: change.name, instructions: change.instructions }];
  try {
    storeText(storageKey(owner), JSON.stringify(changed));
  } catch (error) {
    throw new Error('本机存储空间不足或不可用。', { cause: error });
  }
  // Comes after storing, because listeners read the storage again; a failed write throws earlier
  // and announces nothing.
  changes.set(changes.get() + 1);
}

/**
 * Matches only at the very start and ends at the first closing `---` line. It knows only `\n`, so
 * line ends must be converted before it is used.
 */
const FRONT_MATTER = /^---\n(?:([^]*?)\n)?---(?:\n|$)/;

export function parseSkillMarkdown(fileName: string, text: string): PromptSkill {
  // The whole raw text is tested, including front matter fields that are later dropped.
  if (!/\.md$/i.test(fileName) || text.length > LONGEST_FILE || credentialPattern.test(text)) {
    throw new Error('请选择不含凭据或特殊控制字符的 Markdown 文件。');
  }
  const content = text
    .replace(/^\ufeff/, '')
    .replaceAll(/\r\n?/g, '\n')
    .trim();
  // Without front matter both parts are empty and the whole content is the body.
  const [head = '', fields = ''] = FRONT_MATTER.exec(content) ?? [];
  const instructions = content.slice(head.length).trim();
  const named = /^name:(.*)$/m.exec(fields)?.[1]?.trim().replace(/^["']/, '').replace(/["']$/, '');
  // An empty name falls through to the first heading of level one, then to the file name without
  // the three characters of `.md`.
  const name = named || /^#[ \t]+(.+)$/m.exec(instructions)?.[1] || fileName.slice(0, -3);
  const skill = { name: name.trim(), instructions };
  if (!isValidPromptSkill(skill)) {
    throw new Error('请检查名称和正文。名称最多 64 字，正文须为 1 至 3000 字。');
  }
  return skill;
}

export interface PromptSkillStore {
  readonly owner: string | undefined;
  readonly skills: readonly PromptSkill[];
  readonly error: string;
}

function subscribe(listener: () => void): () => void {
  const stop = changes.subscribe(listener);
  window.addEventListener('storage', listener);
  return () => {
    stop();
    window.removeEventListener('storage', listener);
  };
}

/** The skills of whoever is signed in, as any window of the application changes them. */
export function usePromptSkills(): PromptSkillStore {
  const owner = useProfileOwner();
  // The snapshot is the stored string, which React can compare by value. Parsing here would return
  // a new array each time and keep the component rendering.
  const stored = useSyncExternalStore(subscribe, () =>
    owner ? localStorage.getItem(storageKey(owner)) : null,
  );
  return useMemo(() => {
    try {
      // Signed out, `stored` is null, which gives an empty list and no error.
      return { owner, skills: parseStored(stored), error: '' };
    } catch {
      return { owner, skills: [], error: '暂时无法读取本机提示技能。' };
    }
  }, [owner, stored]);
}
