/*
 * Draws the side panel in which a chat is shared with the user's phone: binding this computer,
 * ticking messages, setting the terms, watching the synced rows and revoking. PhoneSharePanel
 * holds the messages still while the agent works and hands them to SettledPanel, which makes one
 * share object per mount and draws from its store. The parts get that object with the latest panel
 * state, and act by calling the share's methods. useEndings refreshes the state, and closes the
 * panel when the share expires.
 */
import { RotateCw, TextQuote, X } from 'lucide-react';
import { memo, type ReactNode, useEffect, useEffectEvent, useMemo, useState } from 'react';
import { longestSharedText, type ShareRow } from '../../../shared/phoneSharing.ts';
import type { Message } from '../../agent/message.ts';
import type { Session } from '../../agent/session/sessions.ts';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Checkbox } from '../../shell/ui/Checkbox.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { isComposing } from '../../shell/ui/keys.ts';
import { Select } from '../../shell/ui/Select.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { useFocusKept } from '../../shell/ui/useFocusKept.ts';
import { closePhoneSharePanel } from './phoneLinks.ts';
import {
  createSharePanel,
  isShareLasting,
  mostSharedFiles,
  type SharePanel,
  type SharePanelState,
} from './sharePanel.ts';
import { buildTranscriptRows, type CandidateRow } from './shareRows.ts';

const REFRESH_MS = 15_000;
/**
 * setTimeout holds its delay in 32 signed bits, so anything above 2,147,483,647 ms would fire at
 * once. A new 30-day share has 2,592,000,000 ms left and is beyond that.
 */
const LONGEST_TIMER_MS = 2_147_000_000;

const modes = [
  { value: 'snapshot', label: '只读快照' },
  { value: 'sync', label: '双向同步' },
] as const;
const modeHints = {
  snapshot: '手机可查看快照，另开云端分支。',
  sync: '手机消息可在电脑查看。你可以逐条选择本机消息，也可以授权自动同步。',
};
/**
 * Seconds as strings, since these are the values of a Select; ShareSettings turns the chosen one
 * back with Number. 7 days are 7 × 86400 = 604800.
 */
const durations = [
  { value: '3600', label: '1 小时' },
  { value: '86400', label: '1 天' },
  { value: '604800', label: '7 天' },
  { value: '2592000', label: '30 天' },
];

/**
 * Takes seconds, as the share's times come, while Date wants milliseconds.
 */
const formatTime = (seconds: number) => new Date(seconds * 1_000).toLocaleString('zh-CN');
const speakerOf = (role: string) => (role === 'assistant' ? '助理' : '我');
const hint = 'text-xs text-pretty text-text-tertiary';

interface PartProps {
  share: SharePanel;
  panel: SharePanelState;
  isBusy: boolean;
}

/**
 * Shown as long as the view has no deviceId. The trimmed name is what counts and what is sent, so
 * a name of blanks neither enables the button nor passes the submit handler.
 */
function BindForm({ share, isBusy }: Omit<PartProps, 'panel'>) {
  const [name, setName] = useState('我的电脑');
  const deviceName = name.trim();
  return (
    <Form
      className="grid gap-2"
      onSubmit={() => {
        if (deviceName && !isBusy) void share.refresh('register', { deviceName });
      }}
    >
      <Field label="本机名称" hint="绑定后才能共享。每条会话仍需单独确认。">
        <Input value={name} maxLength={80} onChange={({ target }) => setName(target.value)} />
      </Field>
      <Button
        type="submit"
        size="sm"
        className="justify-self-start"
        disabled={isBusy || !deviceName}
      >
        绑定这台电脑
      </Button>
    </Form>
  );
}

/**
 * The last six characters of the id help to tell apart devices that bear the same name. Any listed
 * device can be revoked here, this computer included.
 */
function DeviceList({ share, panel: { view }, isBusy }: PartProps) {
  return (
    <details className="group/devices">
      <summary className="w-fit cursor-pointer text-text-secondary">
        已绑定设备 · {view.devices.length} 台
      </summary>
      <ul className="mt-1">
        {view.devices.map(({ deviceId, deviceName }) => (
          <li key={deviceId} className="flex items-center gap-2 border-t py-1.5 first:border-t-0">
            <span className="min-w-0 flex-1 truncate" title={deviceName}>
              {deviceName} · {deviceId.slice(-6)}
              {deviceId === view.deviceId && '（本机）'}
            </span>
            <Button
              size="xs"
              variant="ghost"
              className="text-text-danger hover:text-text-danger"
              disabled={isBusy}
              onClick={() => void share.refresh('disconnect', { deviceId })}
            >
              撤销设备
            </Button>
          </li>
        ))}
      </ul>
    </details>
  );
}

interface CurrentShareProps extends PartProps {
  candidates: readonly CandidateRow[];
  isChatBusy: boolean;
}

/**
 * While the chat is busy, auto sync can be switched off but not on. Switching sends the ids of the
 * present candidates as baseline, and during an answer those lag behind the chat.
 */
function CurrentShare({ share, panel, isBusy, candidates, isChatBusy }: CurrentShareProps) {
  const current = panel.view.share;
  if (!current) return null;
  const { shareId, mode, autoText = false } = current;
  return (
    <section aria-label="当前共享" className="grid gap-1.5 rounded-lg border p-3">
      <p className="font-semibold tabular-nums">
        {mode === 'sync' ? '双向同步' : '只读快照'} · {panel.version} 条
      </p>
      <p className="text-xs text-text-secondary tabular-nums">
        最近同步 {formatTime(current.updated)}
        <br />
        授权到期 {formatTime(current.expiresAt)}
      </p>
      {current.projectId && <p className={hint}>仅可在获准项目中新建经手机单独批准的报告副本。</p>}
      {mode === 'sync' && isShareLasting(panel) && (
        <>
          <Checkbox
            checked={autoText}
            disabled={isBusy || (isChatBusy && !autoText)}
            onChange={() =>
              void share.refresh('auto-toggle', {
                shareId,
                autoText: !autoText,
                title: share.title,
                baseline: candidates.map(({ id }) => id),
              })
            }
          >
            自动同步后续文字
          </Checkbox>
          <p className={hint}>仅限本会话。收起面板后仍会同步，不传附件和工具记录。</p>
        </>
      )}
      <Button
        size="sm"
        variant="outline"
        className="mt-1 justify-self-start text-text-danger hover:text-text-danger"
        disabled={isBusy}
        onClick={() => void share.refresh('revoke', { shareId })}
      >
        撤销共享
      </Button>
    </section>
  );
}

const PART_ROWS = 40;

interface LongListProps<Row> {
  rows: readonly Row[];
  children: (row: Row) => ReactNode;
}

/**
 * Rows out of sight are not laid out. They go in parts, since the browser looks in every frame at
 * each element that may come into sight.
 */
function LongList<Row>({ rows, children }: LongListProps<Row>) {
  // 95 rows give parts of 40, 40 and 15; no rows give no list at all.
  const parts = Array.from({ length: Math.ceil(rows.length / PART_ROWS) }, (_, part) =>
    rows.slice(part * PART_ROWS, (part + 1) * PART_ROWS),
  );
  // Rows added at the end leave the earlier parts as they are, so the index can serve as key. The
  // 3000px stand in for a part's height until it has been laid out once; after that the browser
  // remembers the real one.
  return parts.map((part, index) => (
    <ul
      key={index}
      className="-mx-1 px-1 [contain-intrinsic-height:auto_3000px] [content-visibility:auto]"
    >
      {part.map(children)}
    </ul>
  ));
}

interface SyncedRowProps {
  row: ShareRow;
  quote: (text: string) => void;
}

/**
 * The memo holds only while quote stays the same function; a new one on each render would have the
 * rows drawn again. Only rows from the phone offer quoting.
 */
const SyncedRow = memo(function SyncedRow({ row, quote }: SyncedRowProps) {
  const isFromPhone = row.origin === 'cloud';
  return (
    <li className="grid gap-0.5 border-t py-2">
      <span className="text-xs text-text-tertiary tabular-nums">
        #{row.seq} · {isFromPhone ? '手机' : '电脑'} · {speakerOf(row.role)}
      </span>
      <span className="whitespace-pre-wrap wrap-anywhere">{row.content}</span>
      {isFromPhone && (
        <Button
          size="xs"
          variant="ghost"
          className="-ml-2 justify-self-start"
          onClick={() => {
            quote(row.content);
            closePhoneSharePanel();
          }}
        >
          <TextQuote aria-hidden />
          引用到原会话继续聊
        </Button>
      )}
    </li>
  );
});

interface CandidateProps {
  row: CandidateRow;
  isTicked: boolean;
  tick: (row: CandidateRow) => void;
}

/**
 * The comparison below leaves out tick and the row object itself, so a row rebuilt with the same
 * id and content is not drawn again. Hence tick may be called with an older row object, and must
 * stay usable from render to render. Whatever else comes to be shown and can change under one id
 * has to join the comparison.
 */
const Candidate = memo(
  function Candidate({ row, isTicked, tick }: CandidateProps) {
    // A text of exactly longestSharedText is still allowed. Longer ones show only their first part
    // and cannot be ticked. The notice spells out 6000 by itself, so it has to change along with
    // the constant.
    const isTooLong = row.content.length > longestSharedText;
    return (
      <li className="border-t py-2">
        <Checkbox checked={isTicked} disabled={isTooLong} onChange={() => tick(row)}>
          <span className="block text-xs text-text-tertiary">
            {speakerOf(row.role)}
            {isTooLong && ' · 超过 6000 字，请分段'}
          </span>
          {/* Whoever ticks it sees all that will leave the computer. */}
          <span
            className={classes('whitespace-pre-wrap wrap-anywhere', !isTicked && 'line-clamp-6')}
          >
            {row.content.slice(0, longestSharedText)}
          </span>
        </Checkbox>
      </li>
    );
  },
  (before, now) =>
    before.isTicked === now.isTicked &&
    before.row.id === now.row.id &&
    before.row.content === now.row.content,
);

function ShareSettings({ share, panel, isBusy }: PartProps) {
  const choices = useStore(share.shown, ({ choices: chosen }) => chosen);
  const { mode, expiresIn, autoText, reports, files, fileIds } = choices;
  // Choices that exclude each other are reset together: a new mode turns autoText off, since only
  // sync offers it, and switching autoText drops the listed and picked files, whose part is hidden
  // while it is on. An undefined files means no list to show yet, an empty one that the library
  // has none. At the limit, unpicked files are locked but picked ones can still be taken out.
  return (
    <div className="grid gap-2.5">
      <div className="grid grid-cols-2 gap-2">
        <Field label="授权范围">
          <Select
            aria-label="授权范围"
            options={modes}
            value={mode}
            disabled={isBusy}
            onValueChange={(chosen) => share.choose({ mode: chosen, autoText: false })}
          />
        </Field>
        <Field label="授权时长">
          <Select
            aria-label="授权时长"
            options={durations}
            value={String(expiresIn)}
            disabled={isBusy}
            onValueChange={(chosen) => share.choose({ expiresIn: Number(chosen) })}
          />
        </Field>
      </div>
      <p className={hint}>{modeHints[mode]}</p>
      {mode === 'sync' && (
        <div>
          <Checkbox
            checked={autoText}
            disabled={isBusy}
            onChange={() => share.choose({ autoText: !autoText, files: undefined, fileIds: [] })}
          >
            自动同步后续文字
          </Checkbox>
          <p className={`${hint} pl-6`}>
            只同步本会话新增的可见文字，不传附件、推理和工具记录。旧消息可不选。
          </p>
        </div>
      )}
      {share.hasProject && (
        <Checkbox
          checked={reports}
          disabled={isBusy}
          onChange={() => share.choose({ reports: !reports })}
        >
          允许手机审批后在本项目新建 Markdown 报告副本
        </Checkbox>
      )}
      {panel.account.spaceId === null && !autoText && (
        <div>
          <Button
            size="sm"
            variant="outline"
            disabled={isBusy}
            onClick={() => void share.listFiles()}
          >
            从个人资料库选择文件引用 · {fileIds.length}/{mostSharedFiles}
          </Button>
          {files?.length === 0 && <p className={`${hint} mt-1.5`}>资料库暂无文件。</p>}
          <ul className="mt-1 max-h-40 overflow-y-auto">
            {files?.map(({ id, name, size }) => (
              <li key={id} className="py-1">
                <Checkbox
                  checked={fileIds.includes(id)}
                  disabled={fileIds.length >= mostSharedFiles && !fileIds.includes(id)}
                  onChange={() => share.pickFile(id)}
                >
                  <span className="wrap-anywhere">
                    {name} · {Math.ceil(size / 1_024)} KB
                  </span>
                </Checkbox>
              </li>
            ))}
          </ul>
        </div>
      )}
    </div>
  );
}

interface SelectionProps extends PartProps {
  candidates: readonly CandidateRow[];
}

function Selection({ share, panel, isBusy, candidates }: SelectionProps) {
  const ticked = useStore(share.shown, ({ choices }) => choices.messages);
  // Rows that the share already has from this computer are not offered again; they are matched by
  // id.
  const pending = useMemo(() => {
    const sent = new Set(panel.rows.filter((row) => row.origin === 'desktop').map(({ id }) => id));
    return candidates.filter(({ id }) => !sent.has(id));
  }, [candidates, panel.rows]);
  // A tick holds for the text it was given to. If 'ab' was ticked and the message now reads 'abc',
  // the two differ, and the row shows unticked and is not counted.
  const count = pending.filter(({ id, content }) => ticked.get(id) === content).length;
  return (
    <section aria-label="选择文字" className="grid gap-2.5">
      {!panel.view.share && <ShareSettings share={share} panel={panel} isBusy={isBusy} />}
      <div>
        <h3 className="font-semibold tabular-nums">预览并勾选文字 · 已选 {count} 条</h3>
        <p className={hint}>旧消息仅提交勾选的文字。请核对是否包含敏感信息。</p>
      </div>
      {pending.length === 0 ? (
        <p className="text-text-secondary">没有待共享的文字。</p>
      ) : (
        <div>
          <LongList rows={pending}>
            {(row) => (
              <Candidate
                key={row.id}
                row={row}
                isTicked={ticked.get(row.id) === row.content}
                tick={share.tick}
              />
            )}
          </LongList>
        </div>
      )}
    </section>
  );
}

interface FooterProps extends PartProps {
  candidates: readonly CandidateRow[];
  isChatBusy: boolean;
}

function PanelFooter({ share, panel, isBusy, candidates, isChatBusy }: FooterProps) {
  const { autoText, isConfirmed } = useStore(share.shown, ({ choices }) => choices);
  const isNew = !panel.view.share;
  const isEmpty = share.tickedRows(candidates).length === 0;
  const label = isNew ? '确认共享到手机' : '同步选中的消息';
  // Sending needs a ticked row, save for a new share with auto sync, which may start with none:
  // isEmpty && !(true && true) is false, so the button works once the user has confirmed. An
  // existing share asks for no confirmation. While the chat is busy, the button is locked in
  // either case.
  return (
    <footer className="grid gap-2.5 border-t px-4 py-3">
      {isNew && (
        <Checkbox
          checked={isConfirmed}
          disabled={isBusy}
          onChange={() => share.choose({ isConfirmed: !isConfirmed })}
        >
          我确认这条会话属于当前账号，且有权共享所选内容
        </Checkbox>
      )}
      <Button
        size="sm"
        disabled={
          isBusy || isChatBusy || (isEmpty && !(isNew && autoText)) || (isNew && !isConfirmed)
        }
        onClick={() => void share.send(candidates)}
      >
        {isChatBusy ? '请等待当前回复完成' : label}
      </Button>
    </footer>
  );
}

/** Ends the panel with the share, and when the user has had enough. */
function useEndings(share: SharePanel, expiresAt: number | undefined): void {
  // A boolean, so that a refresh which only moves expiresAt does not restart the interval.
  const hasShare = expiresAt !== undefined;
  // Drops the focus event it is called with, so share.refresh runs without an operation. As an
  // effect event it is no dependency of the effects below.
  const refresh = useEffectEvent(() => void share.refresh());
  // Loads the state on mount and again whenever the window gets the focus; leaving the panel
  // closes the share object.
  useEffect(() => {
    refresh();
    window.addEventListener('focus', refresh);
    return () => {
      window.removeEventListener('focus', refresh);
      share.close();
    };
  }, [share]);
  useEffect(() => {
    if (!hasShare) return;
    const timer = setInterval(refresh, REFRESH_MS);
    return () => clearInterval(timer);
  }, [hasShare]);
  useEffect(() => {
    // Without a share this is 0 minus now, thus negative, and no timer starts. The effect runs
    // again for each new expiresAt, so a changed term replaces the timer.
    const left = (expiresAt ?? 0) * 1_000 - Date.now();
    // A share that has ended already can still be revoked or made anew.
    if (left <= 0 || left >= LONGEST_TIMER_MS) return;
    const timer = setTimeout(closePhoneSharePanel, left);
    return () => clearTimeout(timer);
  }, [expiresAt]);
}

interface PhoneSharePanelProps {
  session: Session;
  messages: readonly Message[];
  /** The agent is at work, so the last message is not whole. */
  isChatBusy: boolean;
  quote: (text: string) => void;
}

/** What of a chat the user's phone may see. While an answer grows, what was there before it. */
export function PhoneSharePanel({ messages, ...rest }: PhoneSharePanelProps) {
  const [settled, setSettled] = useState(messages);
  // Setting state while rendering makes React start this component over before it draws the child;
  // the test for a difference stops that from looping. While the chat is busy, settled keeps its
  // identity, so the memo on SettledPanel holds as long as session and quote also stay the same.
  if (!rest.isChatBusy && settled !== messages) setSettled(messages);
  return <SettledPanel messages={settled} {...rest} />;
}

const SettledPanel = memo(function SettledPanel({
  session,
  messages,
  isChatBusy,
  quote,
}: PhoneSharePanelProps) {
  // Made once per mount from the session of that moment. A later change of the session prop does
  // not reach it, so another session needs a panel mounted anew.
  const [share] = useState(() => createSharePanel(session));
  const { isBusy, error, panel } = useStore(share.shown);
  const candidates = useMemo(() => buildTranscriptRows(messages), [messages]);
  useEndings(share, panel?.view.share?.expiresAt);
  const frame = useFocusKept<HTMLElement>(isBusy);
  // The parent is looked up now, because the ref is empty by the time the cleanup runs. Focus goes
  // to the panel so that its Escape handler hears the key. On leaving, focus moves only if it fell
  // to the body, as it does when the focused element is removed; anywhere else it already has its
  // place.
  useEffect(() => {
    const chat = frame.current?.parentElement;
    frame.current?.focus();
    return () => {
      // The menu that opened the panel has gone, so the keyboard goes on in the chat's text box.
      if (document.activeElement !== document.body) return;
      [...(chat?.querySelectorAll('textarea') ?? [])].at(-1)?.focus();
    };
  }, [frame]);

  const isLasting = panel !== undefined && isShareLasting(panel);
  // Rows can go into a new share or be added to a sync share that still runs. With a snapshot or
  // an expired share in the view, both the selection and the footer are gone.
  const canSelect =
    panel?.view.deviceId !== undefined &&
    (!panel.view.share || (panel.view.share.mode === 'sync' && isLasting));
  // Stays undefined until the first state has arrived, so the parts can rely on panel. If loading
  // fails before that, the body shows only the title and the error.
  const part = panel && { share, panel, isBusy, candidates, isChatBusy };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape closes it
    <aside
      ref={frame}
      tabIndex={-1}
      aria-label="共享到手机"
      className="ov-no-drag absolute top-12 right-0 bottom-0 z-20 flex w-[380px] max-w-full flex-col rounded-tl-xl border-t border-l bg-background-primary text-sm shadow-lg focus-visible:shadow-lg focus-visible:outline-none"
      onKeyDown={(event) => {
        // During input composition, Escape belongs to the input method. Otherwise the key stops
        // here, so that handlers further out do not act on it too.
        if (event.key !== 'Escape' || isComposing(event)) return;
        event.stopPropagation();
        closePhoneSharePanel();
      }}
    >
      <header className="flex h-12 shrink-0 items-center gap-1 border-b pr-2 pl-4">
        <h2 className="flex-1 font-semibold">共享到手机</h2>
        {isBusy && <Spinner className="mr-1" />}
        <IconButton label="刷新同步状态" disabled={isBusy} onClick={() => void share.refresh()}>
          <RotateCw aria-hidden />
        </IconButton>
        <IconButton label="收起共享面板" onClick={closePhoneSharePanel}>
          <X aria-hidden />
        </IconButton>
      </header>
      <div className="grid min-h-0 flex-1 content-start gap-4 overflow-y-auto px-4 py-3">
        <div>
          <p className="font-semibold wrap-anywhere">{share.title}</p>
          {panel && (
            <p className="text-xs text-text-secondary">
              {panel.account.username} · {panel.account.label}
            </p>
          )}
        </div>
        <output className="sr-only">{isBusy && '正在核对设备与共享状态…'}</output>
        {!panel && !error && <p className="text-text-secondary">正在核对设备与共享状态…</p>}
        <ErrorLine text={error} />
        {part && (
          <>
            {!part.panel.view.deviceId && <BindForm share={share} isBusy={isBusy} />}
            {part.panel.view.devices.length > 0 && <DeviceList {...part} />}
            <CurrentShare {...part} />
            {isLasting && part.panel.rows.length > 0 && (
              <section aria-label="同步记录">
                <h3 className="pb-2 font-semibold">同步记录</h3>
                <LongList rows={part.panel.rows}>
                  {(row) => <SyncedRow key={row.id} row={row} quote={quote} />}
                </LongList>
              </section>
            )}
            {canSelect && <Selection {...part} />}
          </>
        )}
      </div>
      {part && canSelect && <PanelFooter {...part} />}
    </aside>
  );
});
