/*
 * Draws a single outside account: its facts, the actions on it and, depending on what the row
 * carries, WeChat metrics, recent publish requests and a form for notes. OpsAccountDetail holds
 * the notes as they were last read from storage; the form writes to the storage, after which they
 * are read again and the list is told. The form reports unsaved edits under an id made from the
 * chat's session, and the back button passes the same id to closeForm before it leaves.
 */
import { ArrowLeft } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { matrixReviewStateLabels } from '../../../shared/matrix.ts';
import { accountNotesOf, closeForm, useFormEdits } from '../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';
import type { Notice } from '../actionRunner.ts';
import { DisclosureSection } from '../../shell/ui/Disclosure.tsx';
import { openConnector } from '../connectors/connectors.ts';
import { formatMatrixTime } from '../matrix/matrixRecords.ts';
import { NoticeText } from '../NoticeText.tsx';
import { WeChatMetricsPanel } from '../publishing/WeChatMetricsPanel.tsx';
import type { OpsSpace } from './accountDirectory.ts';
import { setReferenceAccount } from './operationsStore.ts';
import { accountIdOf, isUsableAccount, maskAccountId, type OpsAccountRow } from './opsAccounts.ts';
import {
  LONGEST_NOTE,
  opsFieldNames,
  opsProfileFields,
  type OpsProfileNotes,
  readOpsProfileNotes,
  saveOpsProfileNotes,
} from './opsNotes.ts';
import { OpsRowIcon, OpsStatusBadge } from './OpsParts.tsx';

interface OpsAccountDetailProps {
  row: OpsAccountRow;
  space: OpsSpace;
  sessionId: string;
  quote: ((text: string) => void) | undefined;
  /** The chat is about this account. */
  selected: boolean;
  back: () => void;
  /** Called when the notes have changed. */
  save: () => void;
}

export function OpsAccountDetail(props: OpsAccountDetailProps) {
  const { row, space, sessionId, quote, back, save } = props;
  const { platform, status, channel, matrix } = row;
  // Read once on mounting. That is enough, because the panel mounts this component anew for each
  // account, and a save from the form below reads them again.
  const [notes, setNotes] = useState(() => readOpsProfileNotes(space, row));
  const backButton = useRef<HTMLButtonElement>(null);
  // The row that was pressed is hidden now, so the focus moves to the way back. This happens on
  // mounting only; a later refresh does not pull the focus out of the form.
  useEffect(() => backButton.current?.focus(), []);
  const id = accountIdOf(row);
  // An empty alias falls back to the platform's name. When there is an alias, the platform's name
  // moves down into the facts, so it is not lost.
  const title = notes.alias || row.name;
  return (
    <div className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
      <div className="@container grid grid-cols-1 gap-4 py-4 pr-2 pl-4">
        <Button
          ref={backButton}
          variant="ghost"
          size="sm"
          className="-mt-1 -ml-3 justify-self-start"
          onClick={() => void closeForm(accountNotesOf(sessionId), back)}
        >
          <ArrowLeft aria-hidden />
          全部账号
        </Button>
        <header className="flex items-center gap-3">
          <OpsRowIcon row={row} />
          <div className="min-w-0 flex-1">
            <h2 className="truncate text-md font-semibold" title={title}>
              {title}
            </h2>
            <p className="truncate text-xs text-text-secondary">
              {id ? `${platform} · ${maskAccountId(id)}` : platform}
            </p>
          </div>
          <OpsStatusBadge status={status} />
        </header>
        <Facts row={row} notes={notes} />
        <Actions {...props} />
        {channel?.platform === 'wechat' && isUsableAccount(row) && (
          <Metrics row={row} space={space} quote={quote} />
        )}
        {matrix && <Reviews reviews={matrix.reviews} />}
        {!channel && !matrix && (
          <p className="text-pretty text-text-secondary">
            工具连接与网页登录分别验证。文档访问以当前工具的授权范围为准。
          </p>
        )}
        {(channel || matrix) && (
          <ProfileNotes
            row={row}
            space={space}
            notes={notes}
            sessionId={sessionId}
            quote={quote}
            onSaved={() => {
              // Renews the heading, the facts and the text to be quoted with what the storage now
              // holds; the call after it makes the list behind do the same.
              setNotes(readOpsProfileNotes(space, row));
              save();
            }}
          />
        )}
      </div>
    </div>
  );
}

/**
 * The texts double as React keys in Facts, so each line has to differ from the others; their
 * labels see to that. formatMatrixTime takes seconds: the time of verification is passed as it is,
 * while expiresMs is divided, so 1,700,000,000,000 becomes 1,700,000,000. Only an undefined expiry
 * counts as not returned, whereas an empty label or permission text also gets its substitute.
 */
function factsOf({ name, reason, channel, matrix }: OpsAccountRow, alias?: string): string[] {
  const facts = [reason];
  if (alias) facts.push(`平台名称 · ${name}`);
  if (channel?.verified) facts.push(`上次验证 · ${formatMatrixTime(channel.verified)}`);
  if (matrix) {
    const { account, expiresMs } = matrix;
    facts.push(
      `平台标签 · ${account.labelName || '未设置'}`,
      `权限 · ${account.permissions || '平台未返回'}`,
      `有效期至 · ${expiresMs === undefined ? '平台未返回' : formatMatrixTime(expiresMs / 1_000)}`,
    );
  }
  return facts;
}

function Facts({ row, notes }: { row: OpsAccountRow; notes: OpsProfileNotes }) {
  return (
    <ul aria-label="账号信息" className="grid gap-1 text-text-secondary tabular-nums">
      {factsOf(row, notes.alias).map((fact) => (
        <li key={fact} className="wrap-anywhere">
          {fact}
        </li>
      ))}
    </ul>
  );
}

/**
 * Without a chat there is nothing to set a reference for, so the button is left out and the hint
 * explains where to find it. An account has to be usable to become the reference, but one that is
 * already selected can be taken back in any state. Taking it back passes undefined in place of the
 * row's key.
 */
function Actions({ row, space, sessionId, selected }: OpsAccountDetailProps) {
  const navigate = useNavigate();
  const { connector, matrix, status, app } = row;
  // Seen only on rows without matrix data, as those with it have a fixed label. The click itself
  // goes by the connector: a row that has one opens it, and any other leads to the matrix page.
  const manage = status === '已失效' ? '重新授权' : '管理连接';
  return (
    <div className="grid gap-2">
      <div className="flex flex-wrap gap-2">
        {sessionId && (
          <Button
            size="sm"
            variant={selected ? 'outline' : 'default'}
            disabled={!selected && !isUsableAccount(row)}
            onClick={() => setReferenceAccount(space, sessionId, selected ? undefined : row.key)}
          >
            {selected ? '取消参考' : '设为本会话参考'}
          </Button>
        )}
        <Button
          size="sm"
          variant="outline"
          onClick={() => (connector ? openConnector(connector) : void navigate('/matrix'))}
        >
          {matrix ? '管理矩阵账号' : manage}
        </Button>
        {app === 'wecom' && (
          <Button size="sm" variant="outline" onClick={() => openConnector('wecom-archive')}>
            会话存档
          </Button>
        )}
      </div>
      <p className="text-xs text-pretty text-text-secondary">
        {sessionId
          ? '参考账号仅用于当前会话，发布与发送需单独确认。'
          : '在对话的右侧打开面板，可选择参考账号。'}
      </p>
    </div>
  );
}

/**
 * The metrics panel expects a list of those who can take on an analysis. Here the current chat is
 * the only choice, so onAnalyse ignores which one was picked and quotes the text into the chat.
 * Without a chat to quote into, the list is empty and there is no callback.
 */
const thisChat = [{ id: 'chat', name: '当前对话' }];

function Metrics({ row, space, quote }: Pick<OpsAccountDetailProps, 'row' | 'space' | 'quote'>) {
  // Kept for as long as the username is the same, so the metrics panel does not receive a new
  // requester at each render.
  const request = useMemo(() => createWorkbenchRequester(space.username), [space.username]);
  const { channel, name } = row;
  // Comes after the hook, since hooks have to run in the same order at each render. The caller has
  // already checked the channel; this tells the type checker.
  if (!channel) return null;
  return (
    <DisclosureSection label="公众号官方接口取数">
      <WeChatMetricsPanel
        request={request}
        account={{ ...channel, name }}
        employees={quote ? thisChat : []}
        onAnalyse={
          quote &&
          ((_, text) =>
            quote(`请复盘以下公众号文章的阅读、分享和点赞数据，提出改进建议。\n${text}`))
        }
      />
    </DisclosureSection>
  );
}

type Reviews = NonNullable<OpsAccountRow['matrix']>['reviews'];

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title} className="grid gap-2 border-t pt-4">
      <h3 className="font-semibold">{title}</h3>
      {children}
    </section>
  );
}

/**
 * Without any requests the list element has no children and is hidden by its empty: class, so it
 * leaves no extra gap below the message. A state without a label is shown as "待核对" and not by its
 * raw name.
 */
function Reviews({ reviews }: { reviews: Reviews }) {
  const navigate = useNavigate();
  return (
    <Section title="最近的发布申请">
      {reviews.length === 0 && (
        <p className="text-text-secondary">当前返回的申请中没有该账号的记录。</p>
      )}
      <ul className="grid gap-2 empty:hidden">
        {reviews.map(({ id, title, state, createdAt }) => (
          <li key={id}>
            <p className="wrap-anywhere">
              {title} · {matrixReviewStateLabels[state] ?? '待核对'}
            </p>
            <p className="text-xs text-text-tertiary tabular-nums">{formatMatrixTime(createdAt)}</p>
          </li>
        ))}
      </ul>
      <Button
        size="sm"
        variant="outline"
        className="justify-self-start"
        onClick={() => void navigate('/matrix')}
      >
        前往矩阵查看排期与复盘
      </Button>
    </Section>
  );
}

interface ProfileNotesProps extends Pick<
  OpsAccountDetailProps,
  'row' | 'space' | 'sessionId' | 'quote'
> {
  /** The notes as they are stored. */
  notes: OpsProfileNotes;
  onSaved: () => void;
}

function ProfileNotes({ row, space, notes, sessionId, quote, onSaved }: ProfileNotesProps) {
  const [notice, setNotice] = useState<Notice>();
  const [isEdited, setEdited] = useState(false);
  // Has to use the same id as the back button's closeForm call, as the id is what connects this
  // form's edits with leaving the details.
  useFormEdits(accountNotesOf(sessionId), isEdited);
  // Built from the stored notes and not from the inputs, so a quotation does not contain text that
  // was typed but not saved. Empty fields are dropped; with two filled in, the quotation has the
  // introductory line and two more.
  const stored = opsFieldNames.flatMap((name) =>
    notes[name] ? `${opsProfileFields[name]} · ${notes[name]}` : [],
  );

  // The inputs keep their own values, so these are collected from the form at the moment of
  // submitting. The callback hands them over field by field, under the names that the inputs
  // carry.
  function store(form: HTMLFormElement): void {
    const fields = new FormData(form);
    try {
      saveOpsProfileNotes(space, row, (name) => {
        // FormData gives null for a field that is not in the form and could give a file; both are
        // stored as an empty text.
        const typed = fields.get(name);
        return typeof typed === 'string' ? typed : '';
      });
    } catch {
      // Leaves before the edited mark is cleared, so after a failure the form still counts as
      // unsaved and the typed text stays in its inputs.
      return setNotice({ text: '保存失败，请检查本机存储', isError: true });
    }
    setNotice({ text: '已保存到本机' });
    // Cleared only once the storage has taken the notes. The parent is told last, and reads back
    // what was just written.
    setEdited(false);
    onSaved();
  }

  return (
    <DisclosureSection
      label={
        <>
          运营档案 <span className="text-xs text-text-tertiary">仅当前空间 · 本机</span>
        </>
      }
    >
      <Form
        className="grid gap-3"
        onSubmit={store}
        onChange={() => {
          // The changes of all inputs arrive here, so the first key press after a save takes away
          // its message, which no longer fits the text.
          setNotice(undefined);
          // Not compared with the stored notes: text that is typed and then removed again still
          // counts as an edit until the next save.
          setEdited(true);
        }}
      >
        <div className="grid gap-3 @sm:grid-cols-2">
          {opsFieldNames.map((name) => (
            <Field key={name} label={opsProfileFields[name]}>
              <Input name={name} maxLength={LONGEST_NOTE} defaultValue={notes[name] ?? ''} />
            </Field>
          ))}
        </div>
        <div className="flex flex-wrap items-center gap-2">
          <Button type="submit" size="sm">
            保存档案
          </Button>
          {quote && stored.length > 0 && (
            <Button
              size="sm"
              variant="outline"
              onClick={() => quote(['以下为已保存的运营档案，仅供参考。', ...stored].join('\n'))}
            >
              引用已保存档案
            </Button>
          )}
          <NoticeText notice={notice} />
        </div>
      </Form>
    </DisclosureSection>
  );
}
