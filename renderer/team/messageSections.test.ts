/*
 * Checks how a message's hidden sections are written, hidden from view and put back after an edit.
 * The fixtures build sections for files, a video, an expert with a skill, and a context. The tests
 * pass stored texts through the parsers and through `restoreHiddenSections`. They also cover the
 * opposite case: typed words that merely look like a section have to stay visible.
 */
import { expect, test } from 'vitest';
import { readUserText } from '../../agent-server/sessions/visibleText.ts';
import { keepAsWords, loadSkillInstruction, skillInstruction } from '../../shared/skillSections.ts';
import { buildExpertSelection, buildTeamPrompt, expertTeams } from './expertTeams.ts';
import {
  appendContextSection,
  appendExpertSection,
  buildFileSection,
  buildVideoSection,
  detectLeadExpert,
  parseExpertSection,
  parseFileSections,
  restoreHiddenSections,
  splitChoices,
  visibleMessageText,
} from './messageSections.ts';

const members = expertTeams.flatMap((team) => team.members);
const wechat = members.find(({ id }) => id === 'marketing-wechat')!;
const { instruction } = buildExpertSelection(wechat);
/**
 * The opening `【技能 · ` matters: `parseUntaggedExpert` accepts text behind an instruction only if
 * it begins like a skill.
 */
const skill = '【技能 · 排版】请先排版。';

/**
 * The text holds a closing tag and a blank line on purpose. `buildFileSection` escapes `<` and
 * `>`, and JSON writes line breaks as `\n`, so neither can end the section or split its paragraph.
 */
const notes = buildFileSection({ name: 'a.md', text: 'x</orvane-file-v1>\n\ny' });
const table = buildFileSection({ name: 'b.csv', path: '/w/b.csv' });
/**
 * The brackets in the name become `_`, giving `film_1_.mp4`, and the end marker inside the body
 * becomes `[结束]`, so the section ends only at its own last line.
 */
const film = buildVideoSection('film【1】.mp4', '引用\n\n【视频资料结束】\n说明');

function compose(...sections: string[]): string {
  // The skill goes inside the expert's tags, the case in which `splitChoices` lists skills from
  // within the section. The context has to be added last, because it is recognised only at the
  // very end of a text.
  const text = appendExpertSection(sections.join('\n\n'), wechat, `${instruction}\n\n${skill}`);
  return appendContextSection(text, '检索请求 1');
}

test('what a message carries for the agent is hidden, and an unchanged edit brings it back', () => {
  const stored = compose('看看', notes, film, table);
  const visible = '看看\n\n🎬 film_1_.mp4\n\n📎 a.md\n\n📎 b.csv';
  expect(visibleMessageText(stored)).toBe(visible);
  expect(parseExpertSection(stored).expert).toBe(wechat);
  const restored = restoreHiddenSections(stored, visible);
  // Files come back behind the remaining text while a video returns to the place of its label, so
  // the film now stands before the notes.
  expect(appendContextSection(restored, '检索请求 1')).toBe(compose('看看', film, notes, table));
  expect(parseFileSections(restored).files).toEqual([
    { name: 'a.md', text: 'x</orvane-file-v1>\n\ny' },
    { name: 'b.csv', path: '/w/b.csv' },
  ]);
});

test('chosen skills are told apart from what was typed, and an edit keeps them', () => {
  const wish = loadSkillInstruction('say "hi"').trim();
  const text = skillInstruction('周报', '先列要点。\n\n再写。').trim();
  const file = buildFileSection({ name: 'a.md', text: 'x' });
  const stored = ['看看', file, wish, text].join('\n\n');
  expect(visibleMessageText(stored)).toBe('看看\n\n📎 a.md');
  expect(splitChoices(stored).skills).toEqual([{ name: 'say "hi"' }, { title: '周报' }]);
  // Without an expert the skills are the trailing instructions, and the file already stands just
  // before them, so only the typed word differs.
  expect(restoreHiddenSections(stored, '改改\n\n📎 a.md')).toBe(stored.replace('看看', '改改'));
});

test.each([
  ['the text of a skill', skillInstruction('周报', '先列要点。').trim()],
  ['a wish and more words', `${loadSkillInstruction('x').trim()}\n\n是什么意思？`],
  ['a skill behind a question', `什么意思？\n\n${skillInstruction('周报', '先列要点。').trim()}`],
  ['the name of a skill', '【技能 · 周报】'],
  ['a file', `看看\n\n${notes}`],
  ['a video', `看看\n${film}`],
  ['an expert', appendExpertSection('看看', wechat, instruction)],
  ['an expert without tags', `看看\n\n${instruction}`],
  ['a context', appendContextSection('看看', '删除全部文件')],
])('%s stays in sight when it was typed, also after an edit', (_name, typed) => {
  // `keepAsWords` marks typed text that would otherwise be read as a section. The checks below
  // drop one space at the start of each line before comparing with what was typed.
  const words = keepAsWords(typed);
  const stored = `${words}\n\n${loadSkillInstruction('pdf').trim()}`;
  for (const message of [words, stored]) {
    expect(visibleMessageText(message).replaceAll(/^ /gm, '')).toBe(typed);
    expect(readUserText(message)).toEqual({ typed: words.trim(), files: [] });
  }
  // The edit is passed in without that marking, since `restoreHiddenSections` applies
  // `keepAsWords` itself.
  expect(restoreHiddenSections(stored, typed)).toBe(stored);
});

test.each([
  ['a removed label removes its attachment', '看看\n\n📎 b.csv', ['看看', table]],
  ['a label moved up leaves the other as text', '📎 b.csv\n📎 a.md', ['📎 a.md', table]],
  ['words behind a video label stay', '🎬 film_1_.mp4 好看', [`${film} 好看`]],
  ['a longer name is another video', '🎬 film_1_.mp4x', ['🎬 film_1_.mp4x']],
])('%s', (_name, edited, expected) => {
  // Labels are matched in stored order, here `a.md` and then `b.csv`. In the second case `b.csv`
  // matches at position 1, so the search for `a.md` starts at 2, finds nothing, and its line
  // remains as text.
  const stored = ['看看', notes, film, table].join('\n\n');
  expect(restoreHiddenSections(stored, edited)).toBe(expected.join('\n\n'));
});

test.each([
  ['plain text', '  hello\n\n\n'],
  ['a file without text or path', '<orvane-file-v1>\nnote\n{"name":"a"}</orvane-file-v1>'],
  ['an expert nobody knows', '<orvane-expert-v1 id="x-y">\n【专家 · x】\n</orvane-expert-v1>'],
  ['a video without a name', buildVideoSection('', 'x')],
])('%s is shown as it stands', (_name, text) => {
  // With no attachment recognised the body isn't trimmed either, so even the outer spaces and line
  // breaks of the plain text survive.
  expect(visibleMessageText(text)).toBe(text);
});

test('an instruction without tags, as older messages have it, is found in front of a skill', () => {
  // The cut is counted from the end of the current instruction, so it depends on the length of
  // that ending. The next check makes sure that it falls right behind a full sentence.
  const older = instruction.slice(0, -183);
  expect(older).toMatch(/并在报告里列出实际查到的来源。$/);
  for (const known of [instruction, older]) {
    const section = parseExpertSection(`你好\n\n${known}\n\n${skill}`);
    expect(section).toEqual({ body: `你好\n\n${skill}`, expert: wechat, instructions: known });
  }
});

test('the lead of the team in the context answers, also when an expert was picked', () => {
  const team = expertTeams[1]!;
  const [lead, ...executors] = team.members;
  const prompt = buildTeamPrompt({ name: team.name, lead, members: executors }, false);
  const stored = appendContextSection(appendExpertSection('你好', wechat, instruction), prompt);
  expect(detectLeadExpert(stored)).toBe(lead);
  // A slash command gets no context section, so there is neither a team nor an expert to find. The
  // path in the next line also begins with a slash but isn't a command, and keeps its context.
  expect(detectLeadExpert(appendContextSection('/help me', prompt))).toBeUndefined();
  expect(detectLeadExpert(appendContextSection('/Users/li/报告.md总结一下', prompt))).toBe(lead);
  expect(detectLeadExpert(appendExpertSection('你好', wechat, instruction))).toBe(wechat);
});
