import { expect, test } from 'vitest';
import { buildExpertSelection, expertTeams } from '../../team/expertTeams.ts';
import { parseFileSections, visibleMessageText } from '../../team/messageSections.ts';
import {
  areAttachmentsReady,
  attachmentProblem,
  composeMessage,
  hasContent,
  historyEntry,
  type MessageAttachment,
  type MessageParts,
  toSubmission,
} from './messageAssembly.ts';
import { addSelection, type ComposerSelection } from './selections.ts';

const file = (name: string, more: Partial<MessageAttachment> = {}): MessageAttachment => ({
  name,
  path: `/home/ana/${name}`,
  isImage: false,
  isLoading: false,
  ...more,
});
const picture = file('a.png', { isImage: true, dataUrl: 'data:image/png;base64,QUJD' });
const report = file('报告.pdf', { documentText: '</orvane-file-v1>\n\n正文' });

const parts = (more: Partial<MessageParts>): MessageParts => ({
  draft: '',
  attachments: [],
  selections: [],
  isCloud: false,
  ...more,
});

test('the draft, the documents and the images reach the agent as they are', () => {
  const composed = composeMessage(
    parts({ draft: '  看看这些\n', attachments: [picture, report, file('a\nb.zip')] }),
  );
  const { msg, images } = toSubmission(composed, '');
  const { files, body } = parseFileSections(msg);
  expect({ files, body, images, shown: visibleMessageText(msg) }).toEqual({
    files: [
      { name: '报告.pdf', text: '</orvane-file-v1>\n\n正文', path: '/home/ana/报告.pdf' },
      { name: 'a b.zip', path: '/home/ana/a\nb.zip' },
    ],
    body: '看看这些',
    images: [{ data: 'QUJD', mimeType: 'image/png', _meta: { path: '/home/ana/a.png' } }],
    shown: '看看这些\n\n📎 报告.pdf\n\n📎 a b.zip',
  });
});

test('a text that the message has no room for goes by its path', () => {
  const long = { documentText: 'x'.repeat(50_000) };
  const attachments = [file('a.txt', long), file('b.txt', long), file('c', { ...long, path: '' })];
  const sent = (files: readonly MessageAttachment[]) =>
    parseFileSections(composeMessage(parts({ attachments: files })).body).files.map(
      ({ name, text = '' }) => [name, text.length],
    );
  expect(sent(attachments)).toEqual([
    ['a.txt', 0],
    ['b.txt', 0],
    ['c', 50_000],
  ]);
  expect(sent(attachments.slice(0, 2))).toEqual([
    ['a.txt', 50_000],
    ['b.txt', 0],
  ]);
});

test('files that failed or still load are left out', () => {
  const attachments = [file('a.txt', { error: 'x' }), { ...picture, isLoading: true }];
  expect(composeMessage(parts({ attachments }))).toEqual({ body: '', content: '', images: [] });
  expect([hasContent(' \n', attachments), hasContent('', [picture])]).toEqual([false, true]);
});

test('an expert and the skills travel in one section, the cloud gets its own wording', () => {
  const expert = buildExpertSelection(expertTeams[0]!.members[0]);
  const skill = {
    id: 'skill:x',
    title: 'X',
    instruction: ' 全文 ',
    cloudInstruction: '【云端技能】',
  };
  const selections = [skill, expert];
  const { content } = composeMessage(parts({ draft: '写周报', selections, isCloud: true }));
  const { content: alone } = composeMessage(parts({ draft: '写周报', selections: [skill] }));
  expect([content.split('\n').slice(0, 4), visibleMessageText(content), alone]).toEqual([
    ['写周报', '', `<orvane-expert-v1 id="${expert.id}">`, '【云端技能】'],
    '写周报',
    '写周报\n\n全文',
  ]);
});

test('a choice goes last and counts once; an expert takes the place of another', () => {
  const [first, second] = expertTeams[0]!.members.map(buildExpertSelection);
  const skill = { id: 's', title: 'S', instruction: 'S' };
  const choices = [first!, skill, second!, skill];
  expect(choices.reduce<readonly ComposerSelection[]>(addSelection, [])).toEqual([second, skill]);
});

test.each([
  ['写周报', '写周报\n\n<orvane-context-v1>\n团队\n</orvane-context-v1>'],
  ['/compact', '/compact'],
  ['', '\n\n<orvane-context-v1>\n团队\n</orvane-context-v1>'],
])('the context of the chat follows %j, but no command', (draft, msg) => {
  expect(toSubmission(composeMessage(parts({ draft })), '团队').msg).toBe(msg);
});

test.each([
  ['too much text', [file('b', { path: '', documentText: 'x'.repeat(96_001) })], /96,000/, false],
  ['as much that has a path', [file('b', { documentText: 'x'.repeat(96_001) })], /^$/, true],
  ['a failed file', [report, file('b', { error: 'x' })], /读取失败/, false],
  ['a loading file', [report, file('b', { isLoading: true })], /^$/, false],
  ['ready files', [report, picture], /^$/, true],
])('%s decides whether the message can go', (_case, attachments, problem, isReady) => {
  expect(attachmentProblem(attachments)).toMatch(problem);
  expect(areAttachmentsReady(attachments)).toBe(isReady);
});

test('the list of inputs keeps the draft as typed, else the names of the files', () => {
  const attachments = [picture, report, file('b.zip')];
  const drafts = [' 看看 ', ' '];
  expect(drafts.map((draft) => historyEntry(parts({ draft, attachments })))).toEqual([
    ' 看看 ',
    '报告.pdf b.zip',
  ]);
});
