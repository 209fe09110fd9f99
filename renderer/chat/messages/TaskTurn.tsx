/*
 * Draws a turn: a header with state and time, the steps folded away, then the answer, its files,
 * its images and a footer. `summarizeTurn` splits the rows into steps and answer, and most of what
 * follows depends on that split. File changes are collected once the turn is over and divided
 * between the change list and the strip of deliveries, so that a document does not stand in both.
 * The same component serves a turn at work and a finished one, and its running time is counted
 * here while it is on screen.
 */
import { dequal } from 'dequal';
import { ChevronRight } from 'lucide-react';
import { memo, use, useEffect, useId, useMemo, useRef, useState } from 'react';
import { detectDeliverables } from '../../agent/activity/fileChanges.ts';
import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import type { ToolNotification } from '../../agent/conversation/snapshot.ts';
import { getTextAndImages } from '../../agent/message.ts';
import { pathKey } from '../../agent/paths.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { classes } from '../../shell/classes.ts';
import { EmployeePortrait } from '../../team/EmployeePortrait.tsx';
import { expertDisplayName } from '../../team/expertTeams.ts';
import { useChatFiles } from '../../shell/files/chatFiles.ts';
import { fileKindLabel } from '../../shell/files/fileKinds.ts';
import { collectAppCalls } from '../apps/turnApps.ts';
import type { ConversationRow, Turn } from './conversation.ts';
import { AgentChips } from '../delegation/AgentChips.tsx';
import { AnswerFooter, AnswerHeader } from './AnswerFrame.tsx';
import { GeneratedImageCard } from './GeneratedImageCard.tsx';
import { collectGeneratedImages } from './generatedImages.ts';
import { TurnPoints } from '../points/TurnPoints.tsx';
import { GroupedToolSteps } from '../steps/GroupedToolSteps.tsx';
import { ConversationScopeContext, MessageRow } from './MessageRow.tsx';
import { elapsedSeconds, formatElapsed, summarizeTurn, turnCost } from './taskTurn.ts';
import { canOnlyOpen } from '../files/changeAction.ts';
import { DeliveriesStrip } from '../files/DeliveriesStrip.tsx';
import { TurnFilesScope } from '../files/TurnFilesScope.tsx';
import { TurnFileChanges } from '../files/TurnFileChanges.tsx';
import {
  type ChangedFileEntry,
  collectTurnFileChanges,
} from '../../agent/activity/turnFileChanges.ts';

const isDocument = ({ path, changes }: ChangedFileEntry) => canOnlyOpen(path, changes);

type Notifications = ReadonlyMap<string, readonly ToolNotification[]>;

/**
 * The import stands inside a function, so the code for embedded apps is loaded apart from the
 * turn.
 */
const McpAppEmbed = atFirstUse(() => import('../apps/McpAppEmbed.tsx').then((m) => m.McpAppEmbed));

/** Older records carry times that are none. */
const FIRST_TIME = 1_600_000_000;

/** Milliseconds from the begin of a turn that was seen at work, counted on until it ends. */
function useRunningTime({ rows, isRunning }: Turn): number | undefined {
  // Goes from false to true and not back, which is how a turn seen at work is told from one loaded
  // when already over.
  const [wasRunning, setWasRunning] = useState(isRunning);
  // Setting state while drawing makes React draw again at once with the new value, so no frame
  // shows a running turn without its time.
  if (isRunning && !wasRunning) setWasRunning(true);
  const [now, setNow] = useState(() => Date.now());
  // Fixed at the first drawing. `created` is in seconds, so 1_700_000_000 becomes
  // 1_700_000_000_000; with no rows or an unusable time, counting starts from now.
  const [start] = useState(() => {
    const created = rows[0]?.message.created ?? 0;
    return created > FIRST_TIME ? created * 1_000 : now;
  });
  // Ticks once a second while the turn runs. When it ends the timer is cleared and `now` keeps its
  // last tick, which freezes the time.
  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(() => setNow(Date.now()), 1_000);
    return () => clearInterval(timer);
  }, [isRunning]);
  // A turn not seen at work has no time measured here, and `elapsedSeconds` is told so by
  // undefined.
  if (!wasRunning) return undefined;
  // The begin is known in whole seconds, so this may be up to one too long.
  return isRunning ? now - start : now - start - 1_000;
}

interface RowsProps {
  rows: readonly ConversationRow[];
  notifications: Notifications;
  lastWords?: ConversationRow | undefined;
}

function Rows({ rows, notifications, lastWords }: RowsProps) {
  // Rows without a message id fall back on their index as key. `lastWords` is found by identity,
  // so it must be the very object from the list and not a copy.
  return rows.map((row) => (
    <MessageRow
      key={row.message.id || row.index}
      row={row}
      notifications={notifications}
      isLastWords={row === lastWords}
    />
  ));
}

interface TaskTurnProps {
  turn: Turn;
  /** The keys are tool call ids. */
  notifications: Notifications;
}

/** Everything the agent did in answer to one message: the steps folded away, the answer below. */
export const TaskTurn = memo(function TaskTurn({ turn, notifications }: TaskTurnProps) {
  const { rows, messages, isRunning, isLatest, isComplete, expert } = turn;
  const { sessionId, employee, runsElsewhere } = use(ConversationScopeContext);
  // One tool names a file from the folder on, another by its whole path.
  const folder = acpChatSessionStore.getSnapshot(sessionId)?.session?.working_dir;
  const project = useChatFiles()?.root;
  // The project folder wins over the working folder of the session. With neither, paths are
  // compared without a base.
  const root = project ?? folder ?? '';
  const stepsId = useId();
  const article = useRef<HTMLElement>(null);
  const [isOpened, setOpened] = useState(false);
  // Apart from `isOpened`, this remembers that the steps were opened at least once, so that
  // closing them hides them instead of removing them.
  const [wasOpened, setWasOpened] = useState(false);
  const runningTime = useRunningTime(turn);

  const summary = useMemo(() => summarizeTurn(turn, runsElsewhere), [turn, runsElsewhere]);
  const images = useMemo(() => collectGeneratedImages(messages), [messages]);
  const apps = useMemo(() => collectAppCalls(rows), [rows]);
  // Undefined while the turn runs or is incomplete, which keeps the change list away and saves
  // collecting on each new message.
  const changedFiles = useMemo(
    () => (isRunning || !isComplete ? undefined : collectTurnFileChanges(messages, root)[0]?.files),
    [isRunning, isComplete, messages, root],
  );
  // Code is reached through the review, so the strip need not list it again.
  const summarizedPaths = useMemo(() => {
    // Without changed files this stays undefined; with files but no code among them it becomes an
    // empty set.
    const code = changedFiles?.filter(({ path }) => fileKindLabel(path) === '代码与配置');
    return code && new Set(code.map(({ path }) => pathKey(root, path)));
  }, [changedFiles, root]);
  const { steps, answer, latestOutput, lastWords, hasSteps, isWaiting } = summary;
  const { isOpenEnded, statusWord, liveLine, counts } = summary;
  // A turn that waits for the user shows its steps whatever the reader chose, since the question
  // may stand there. The click is switched off meanwhile, and afterwards the reader's own choice
  // holds again.
  const isOpen = hasSteps && (isOpened || isWaiting);
  // Waiting is asked first because a waiting turn may still count as running.
  const work = isWaiting ? '等待确认' : isRunning ? '正在处理' : '已处理';
  const time = `${work} ${formatElapsed(elapsedSeconds(turn, runningTime))}`;
  // An open-ended turn shows its status word in place of a time; the counts follow in both cases.
  const headline = [isOpenEnded ? statusWord : time, ...counts];
  const textOf = (row: ConversationRow | undefined) =>
    row ? getTextAndImages(row.message).textContent : '';
  // Taken from the first answer row alone. It is used to find the deliveries and is the first
  // choice for the footer.
  const answerText = textOf(answer[0]);
  // The change list without the documents that the strip shows. With a.py, b.docx and c.docx
  // changed and b.docx delivered, a.py and c.docx remain. `isRest` is then true, because the list
  // became shorter and still holds a document.
  const summarizedFiles = useMemo(() => {
    // Without a project there is no strip.
    if (project === undefined || !changedFiles?.some(isDocument)) return changedFiles;
    // The strip below gets the same messages, text and `summarizedPaths`. Change them in both
    // places, or a document could be listed twice or not at all.
    const delivered = detectDeliverables(messages, answerText, project, summarizedPaths);
    const keys = new Set(delivered.map(({ path }) => pathKey(project, path)));
    // Files that are not documents stay even if they were delivered. Paths are compared by key, as
    // the two sources may write the same path differently.
    return changedFiles.filter(
      (file) => !isDocument(file) || !keys.has(pathKey(project, file.path)),
    );
  }, [changedFiles, messages, answerText, project, summarizedPaths]);
  // The strip has found no place for some documents.
  const isRest =
    summarizedFiles !== undefined &&
    summarizedFiles.length < (changedFiles?.length ?? 0) &&
    summarizedFiles.some(isDocument);
  // The expert of this turn goes before the employee who owns the session.
  const member = expert ?? employee;
  // The answer begins below the name; a face is wider than our sign.
  const indent = member ? 'pl-8' : 'pl-7';
  // Calls without a job add nothing to the list.
  const jobs = rows.flatMap(({ context }) => context.toolStates.flatMap(({ job }) => job ?? []));
  // A notice or the fold may cut a turn: each image stands in the piece that made it.
  const ownCalls = new Set(
    rows.flatMap(({ context }) => context.toolStates.map(({ requestId }) => requestId)),
  );
  // `images` covers all messages of the turn, while `rows` may be one part of it. The strip and
  // the file scope get the full list; the cards below get just these.
  const ownImages = images.filter(({ requestId }) => ownCalls.has(requestId));
  // The second argument tells whether this part generated a picture. Screenshots do not count.
  const cost = turnCost(
    turn,
    ownImages.some(({ screenshot }) => !screenshot),
  );

  function toggle() {
    setOpened(!isOpened);
    // Stays true when closing, so the steps keep their place in the page and whatever state they
    // hold.
    setWasOpened(true);
  }

  // With the steps closed, the latest output stands in for them. A turn without steps draws all
  // its rows where the answer goes. The footer text is empty while the turn runs; afterwards it is
  // the answer, or the last words beside a call if there was no answer.
  return (
    <article ref={article} className="min-w-0">
      <AnswerHeader
        portrait={
          member && <EmployeePortrait role={member.role} employeeId={member.id} size={24} />
        }
        name={expert ? expertDisplayName(expert) : employee?.name}
      >
        {hasSteps ? (
          <button
            type="button"
            aria-label={`${statusWord}，查看任务步骤`}
            aria-expanded={isOpen}
            aria-controls={stepsId}
            aria-disabled={isWaiting}
            className="flex min-h-7 min-w-0 items-center gap-2 rounded-md text-left hover:text-text-primary aria-disabled:cursor-default"
            onClick={isWaiting ? undefined : toggle}
          >
            <span className="min-w-0 tabular-nums">{headline.join(' · ')}</span>
            {isRunning && !isWaiting && <span className="ov-pulse" />}
            <ChevronRight
              aria-hidden
              className={classes(
                'size-3.5 shrink-0 transition-transform duration-[120ms] ease-out',
                isOpen && 'rotate-90',
              )}
            />
          </button>
        ) : (
          <span
            className="flex min-w-0 items-center gap-2 tabular-nums"
            {...(isRunning && { role: 'status', 'aria-label': '正在处理' })}
          >
            {headline.join(' · ')}
            {isRunning && !isWaiting && <span className="ov-pulse" />}
          </span>
        )}
      </AnswerHeader>
      {liveLine && (
        <p className={classes('truncate text-sm text-text-secondary', indent)} title={liveLine}>
          {liveLine}
        </p>
      )}
      {hasSteps && (isOpen || wasOpened) && (
        <div id={stepsId} hidden={!isOpen} className={classes('mt-0.5 mb-3.5 text-sm', indent)}>
          <Rows rows={steps} notifications={notifications} lastWords={lastWords} />
          <GroupedToolSteps
            entries={steps.map(({ message, context }) => ({ message, tools: context.toolStates }))}
            sessionId={sessionId}
            notifications={notifications}
            running={isRunning}
          />
        </div>
      )}
      {hasSteps && !isOpen && latestOutput && (
        <Rows rows={[latestOutput]} notifications={notifications} lastWords={lastWords} />
      )}
      {jobs.length > 0 && <AgentChips jobs={jobs} />}
      {/* Apps do not stand among the steps: folding those away would hide an app, or end it. */}
      {apps.map((app) => (
        <McpAppEmbed key={app.id} {...app} sessionId={sessionId} />
      ))}
      <TurnFilesScope messages={messages} images={images}>
        <div className="mt-1 grid min-w-0 grid-cols-1 gap-3">
          <Rows rows={hasSteps ? answer : rows} notifications={notifications} />
        </div>
        {summarizedFiles && <TurnFileChanges files={summarizedFiles} isRest={isRest} />}
        {isComplete && (
          <DeliveriesStrip
            messages={messages}
            text={answerText}
            running={isRunning}
            latest={isLatest}
            images={images}
            summarizedPaths={summarizedPaths}
          />
        )}
      </TurnFilesScope>
      {ownImages.map(({ data, mimeType, filePath, screenshot }, index) => (
        <GeneratedImageCard
          key={index}
          data={data}
          mimeType={mimeType}
          filePath={filePath}
          root={root}
          {...(screenshot && { alt: '网页或屏幕截图' })}
        />
      ))}
      {cost && (
        <AnswerFooter
          text={isRunning ? '' : answerText || textOf(lastWords)}
          contentRef={article}
          points={cost.receipts && <TurnPoints receipts={cost.receipts} isRunning={isRunning} />}
          model={cost.model}
        />
      )}
    </article>
  );
}, dequal);
