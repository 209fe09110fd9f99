/** Plays the phone: what an account sees there, and what can be done there, on one plain page. */
import { randomUUID } from 'node:crypto';
import { type Data, ok, Refusal, type Route, type Service, textOf } from '../contract.ts';
import { answerOfDemoModel } from '../demoAnswers.ts';
import type { Account } from '../state.ts';
import { phoneConversations } from './conversations.ts';
import { appendRow, revokeDevice, versionOf } from './devices.ts';
import { type HistoryList, phoneHistoryOf } from './history.ts';
import { phoneSpaceOf, type Share } from './spaces.ts';

/**
 * Seconds, not milliseconds: a report approved at second 1,000 gets an expiresAt of 4,600, in the
 * unit that the other times of a phone space use.
 */
const REPORT_LIFE_S = 3_600;

/**
 * What the page gets each time it polls, every two seconds unless a share form holds typed text.
 * It is narrower than the stored space: token hashes of devices and the content, lease and expiry
 * of tasks stay out. A field added here reaches the browser as plain JSON.
 */
interface Shown {
  history: HistoryList;
  devices: { id: string; name: string }[];
  /**
   * Shares go out whole, rows included, because the page draws the talk from them and picks its
   * forms by `mode` and `projectId`.
   */
  shares: (Share & { version: number })[];
  /**
   * `outcome` is filled in even where the stored task has none: a report that still waits shows a
   * text saying that it waits for the computer.
   */
  tasks: { fileName: string; outcome: string }[];
  conversations: { id: string; title: string }[];
}

/**
 * Builds fresh objects, so nothing done to the result changes the stored space. It is not a pure
 * read, though: phoneSpaceOf creates a missing space, so the first look at an account also seeds
 * its conversations.
 */
function show(service: Service, account: Account): Shown {
  const { devices, shares, tasks, conversations } = phoneSpaceOf(service, account);
  return {
    history: phoneHistoryOf(service, account),
    devices: devices.map(({ id, name }) => ({ id, name })),
    shares: shares.map((share) => ({ ...share, version: versionOf(share) })),
    tasks: tasks.map(({ fileName, outcome = '等待电脑处理' }) => ({ fileName, outcome })),
    conversations: conversations.map(({ id, title }) => ({ id, title })),
  };
}

/**
 * Searches only the space that the account uses now, so a share of another account or of another
 * paying team gives the same 404 as an unknown id. The strict comparison lets `id` come straight
 * from the request: a missing or non-text value matches nothing.
 */
function findShare(service: Service, account: Account, id: unknown): Share {
  const share = phoneSpaceOf(service, account).shares.find((known) => known.id === id);
  if (share) return share;
  throw new Refusal(404, '没有这个共享。');
}

/** The demonstration model answers on the phone too. */
async function write(service: Service, share: Share, text: string): Promise<void> {
  // Rows written here count as 'cloud', which the page labels as the phone; other rows are
  // labelled as the computer. No `seq` is passed, so numbering is left to appendRow.
  const add = (role: string, content: string) =>
    appendRow(share, { id: randomUUID(), role, content, origin: 'cloud' });
  // The question has to go in before `messages` is built from the rows, or the model would answer
  // the talk without its newest turn.
  add('user', text);
  // The whole talk goes along on each call, cut down to role and content.
  const messages = share.rows.map(({ role, content }) => ({ role, content }));
  // Nobody keeps the controller, so this signal never fires and the answer runs to its end.
  const { signal } = new AbortController();
  const call = { model: 'nemotron-demo', effort: '', messages, tools: [], signal };
  let answer = '';
  // A piece may come without content, and without the fallback the word "undefined" would end up
  // in the answer. The pieces are joined first and stored as one row, so a poll in between shows
  // the question alone, never half an answer.
  for await (const { content } of answerOfDemoModel(call)) answer += content ?? '';
  add('assistant', answer);
  service.state.save();
}

/**
 * May give a value, a promise or nothing; the act route awaits it and turns nothing into an empty
 * object.
 */
type Action = (account: Account, data: Data) => unknown;

/**
 * A Map takes the raw `action` of a request as its key: a value of the wrong type finds nothing,
 * and neither does a name such as "constructor", which a plain object would inherit.
 */
function actionsOf(service: Service): Map<unknown, Action> {
  // The service clock counts milliseconds, while times in a phone space are whole seconds: 5,999
  // becomes 5.
  const seconds = () => Math.floor(service.now() / 1_000);
  const { begin } = phoneConversations(service);
  return new Map<unknown, Action>([
    [
      'write',
      (account, { shareId, text }) => {
        const share = findShare(service, account, shareId);
        // The page shows the message form only for 'sync' shares, but a request can come without
        // the page, so the rule is kept here too.
        if (share.mode !== 'sync') throw new Refusal(400, '只读快照不能写入。');
        return write(service, share, textOf(text));
      },
    ],
    ['begin', (account, { text }) => ({ id: begin(account, textOf(text)).id })],
    [
      'approve',
      (account, { shareId, fileName, text }) => {
        const share = findShare(service, account, shareId);
        // What counts here is the project, not the mode, so a read-only share with a project can
        // still take reports.
        if (!share.projectId) throw new Refusal(400, '此共享不允许新建报告。');
        // The task starts without an outcome, which is what marks it as waiting, and with a lease
        // that ended in 1970, so no computer holds it yet.
        phoneSpaceOf(service, account).tasks.push({
          approvalId: randomUUID(),
          shareId: share.id,
          fileName: textOf(fileName),
          content: textOf(text),
          expiresAt: seconds() + REPORT_LIFE_S,
          leaseVersion: 0,
          leaseUntil: 0,
        });
      },
    ],
    [
      'revoke',
      (account, { deviceId }) => revokeDevice(phoneSpaceOf(service, account), textOf(deviceId)),
    ],
  ]);
}

/**
 * Builds the action table once and shares it among all requests. The state route only looks, while
 * the act route changes something; the page calls state again after each act to show the result.
 */
export function phonePageRoutes(service: Service): Route[] {
  const actions = actionsOf(service);
  // Serves both the query of the state route and the body of the act route. It runs while the
  // arguments of an action are worked out, so an unknown account gives 404 before anything
  // changes.
  const accountOf = (name: unknown) => {
    const account = service.state.findAccount(textOf(name));
    if (account) return account;
    throw new Refusal(404, '没有这个账号。');
  };
  // The page holds no account data and needs no credential. Both routes that touch an account ask
  // for the control one, which the page sends as a header.
  return [
    {
      method: 'GET',
      path: /^\/__control\/phone$/,
      credential: 'none',
      // `page` is declared further down the module, so it is read when a request arrives and not
      // while the module loads. The answer is raw HTML, without the envelope that `ok` gives the
      // other two routes.
      answer: () => ({ bytes: Buffer.from(page), type: 'text/html; charset=utf-8' }),
    },
    {
      method: 'GET',
      path: /^\/__control\/phone\/state$/,
      credential: 'control',
      answer: ({ query }) => ok(show(service, accountOf(query.get('account')))),
    },
    {
      method: 'POST',
      path: /^\/__control\/phone\/act$/,
      credential: 'control',
      answer: async ({ body }) => {
        const act = actions.get(body['action']);
        if (!act) throw new Refusal(400, '没有这个操作。');
        // Awaiting matters for 'write': the reply leaves only after the model has answered, so the
        // reload that follows in the page finds both rows.
        const answer = (await act(accountOf(body['account']), body)) ?? {};
        // 'approve' only pushes into the space, so its task is kept by this save. A Refusal thrown
        // above skips it.
        service.state.save();
        return ok(answer);
      },
    },
  ];
}

/** The key of this run stands after "#", which no request carries. */
const page = `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>演示手机</title>
<style>
:root { color-scheme: light dark }
body { max-width: 420px; margin: 0 auto; padding: 16px; font: 15px/1.6 "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif }
h1 { font-size: 18px } h2 { margin: 20px 0 6px; font-size: 15px }
input, textarea, select, button { box-sizing: border-box; width: 100%; margin: 3px 0; padding: 6px 8px; font: inherit }
pre { margin: 4px 0; padding: 8px; border: 1px solid #8886; border-radius: 6px; white-space: pre-wrap; overflow-wrap: anywhere; font: inherit }
#problem { color: #c33 }
</style>
<h1>演示手机</h1>
<p>这一页代替手机应用，只在这台电脑上。</p>
<label>账号 <select id="account"><option>demo<option>demo-editor</select></label>
<p id="problem" role="alert"></p>
<h2>历史列表</h2><div id="history"></div>
<h2>设备</h2><div id="devices"></div>
<h2>共享</h2><div id="shares"></div>
<h2>报告</h2><div id="tasks"></div>
<h2>会话</h2><div id="conversations"></div>
<form id="begin"><textarea name="text" aria-label="新会话的第一条消息" required></textarea><button>开始会话</button></form>
<script>
const key = location.hash.slice(1);
const byId = (id) => document.getElementById(id);
const account = byId('account');
async function ask(path, body) {
  const options = { headers: { 'X-Control-Key': key }, ...(body && { method: 'POST', body: JSON.stringify(body) }) };
  const answer = await (await fetch('/__control/phone/' + path, options)).json();
  byId('problem').textContent = answer.success ? '' : answer.message;
  return answer.data;
}
async function act(action, data) {
  await ask('act', { account: account.value, action, ...data });
  await load();
}
function element(tag, text, more) { return Object.assign(document.createElement(tag), { textContent: text }, more); }
function form(fields, label, submit) {
  const made = element('form', '');
  for (const [name, hint] of fields) made.append(element('input', '', { name, placeholder: hint, required: true }));
  made.append(element('button', label));
  made.onsubmit = (event) => { event.preventDefault(); submit(Object.fromEntries(new FormData(made))); };
  return made;
}
function shareOf(share) {
  const box = element('div', '');
  const rows = share.rows.map(({ seq, origin, role, content }) => '#' + seq + ' ' + (origin === 'cloud' ? '手机' : '电脑') + ' · ' + role + '\\n' + content);
  box.append(element('pre', share.title + ' · ' + share.mode + '\\n\\n' + rows.join('\\n\\n')));
  if (share.mode === 'sync') box.append(form([['text', '写一条消息']], '发送', (data) => act('write', { shareId: share.id, ...data })));
  if (share.projectId) box.append(form([['fileName', '文件名，如 周报.md'], ['text', '报告正文']], '批准报告', (data) => act('approve', { shareId: share.id, ...data })));
  return box;
}
let shown = '';
async function load() {
  const state = await ask('state?account=' + encodeURIComponent(account.value));
  const text = JSON.stringify(state);
  if (!state || text === shown) return;
  shown = text;
  const { history, devices, shares, tasks, conversations } = state;
  byId('history').replaceChildren(element('pre', [...history.groups, ...history.items.map(({ title }) => title)].join('\\n') || '还没有同步'));
  byId('devices').replaceChildren(...devices.map(({ id, name }) => element('button', '撤销 ' + name, { onclick: () => act('revoke', { deviceId: id }) })));
  byId('shares').replaceChildren(...shares.map(shareOf));
  byId('tasks').replaceChildren(...tasks.map(({ fileName, outcome }) => element('pre', fileName + '：' + outcome)));
  byId('conversations').replaceChildren(...conversations.map(({ title }) => element('pre', title)));
}
byId('begin').onsubmit = (event) => {
  event.preventDefault();
  void act('begin', { text: event.target.text.value });
  event.target.reset();
};
account.onchange = load;
const isTyping = () => [...(document.activeElement?.closest('#shares form')?.elements ?? [])].some(({ value }) => value);
setInterval(() => isTyping() || load(), 2000);
load();
</script>
`;
