/*
 * Turns one tool call into a line that can be opened to show its input and output. The status is
 * worked out first, and label, detail, icon and captions depend on it. A web call that has sources
 * or found nothing gets a short row, unless the user asked for detailed responses; other calls get
 * the full row with ToolCallInput and ToolCallOutput. Notifications feed the progress, the logs,
 * the live output and the subagent lines. Texts from the call are masked before they are drawn.
 */
import {
  Bot,
  FileText,
  Globe,
  type LucideIcon,
  Pencil,
  Search,
  SquareTerminal,
  Trash2,
  Wrench,
} from 'lucide-react';
import { useMemo } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import type { ToolNotification } from '../../agent/conversation/snapshot.ts';
import { fileChangesFromToolCall } from '../../agent/activity/fileChanges.ts';
import type { JsonObject, ToolResponsePart } from '../../agent/message.ts';
import { redactSecrets } from '../../../shared/secretPatterns.ts';
import {
  describeToolActivity,
  foreignToolTitle,
  getToolCallStatus,
  redactToolValue,
  type ToolCallStatus,
} from '../../agent/activity/toolActivity.ts';
import { useIntl } from '../../shell/i18n.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { CodeExecutionView } from './CodeExecutionView.tsx';
import { responseStyle } from '../../shell/config/displaySettings.ts';
import { FileChangeList } from '../files/FileChangeList.tsx';
import { LiveOutputPanel } from './LiveOutputPanel.tsx';
import { StepRow } from './StepRow.tsx';
import {
  liveOutputText,
  structuredOnlyResult,
  subagentActivities,
  toolCallDetail,
  type ToolCallLabel,
  toolCallLabel,
  toolCallSubagentSessionId,
  toolCode,
  toolIcon,
  toolLogs,
  toolProgress,
  toolResultContents,
  type ToolIcon,
} from './toolCallDetails.ts';
import { toolCallWithResponseMessages } from './toolCallMessages.ts';
import { ToolLogPanel } from './ToolLogPanel.tsx';
import { OutputCaption, OutputSection, OutputText } from './toolOutput.tsx';
import { ToolProgressBar } from './ToolProgressBar.tsx';
import { ToolResultContentView } from './ToolResultContentView.tsx';
import { WebSourceChips } from './WebSourceChips.tsx';
import { summarizeWebTool } from './webTools.ts';

/**
 * Keeps the choice of an icon apart from its drawing: toolIcon returns a name, and this table must
 * have an entry for each one.
 */
const icons: Readonly<Record<ToolIcon, LucideIcon>> = {
  delegated: Bot,
  command: SquareTerminal,
  delete: Trash2,
  edit: Pencil,
  search: Search,
  file: FileText,
  browser: Globe,
  tool: Wrench,
};

/**
 * Shared constants, because a fresh {} as the default would be a new object on each render and
 * make the useMemo below run every time.
 */
const NO_ARGUMENTS: JsonObject = {};
const NO_NOTIFICATIONS: readonly ToolNotification[] = [];

export interface ToolCallViewProps {
  toolCall: { readonly name: string; readonly arguments?: JsonObject | undefined };
  /**
   * Its absence alone does not mean that the call is running; the three flags below decide between
   * running, waiting for approval, cancelled and no result.
   */
  toolResponse?: ToolResponsePart | undefined;
  notifications?: readonly ToolNotification[] | undefined;
  isStreamingMessage?: boolean;
  isPendingApproval?: boolean;
  isCancelledMessage?: boolean;
  /** The call stands in a list of steps: it starts closed, with its files in its body. */
  defaultCollapsed?: boolean;
}

/** One tool call as a line that tells what it did, and folds out what went in and came out. */
export function ToolCallView({
  toolCall: { name, arguments: args = NO_ARGUMENTS },
  toolResponse,
  notifications = NO_NOTIFICATIONS,
  isStreamingMessage = false,
  isPendingApproval = false,
  isCancelledMessage = false,
  defaultCollapsed = false,
}: ToolCallViewProps) {
  // Opens the full row from the start and switches off the short web row, so that input and output
  // can be seen.
  const isDetailed = useStore(responseStyle) === 'detailed';
  const status = getToolCallStatus(
    toolResponse,
    isStreamingMessage,
    isPendingApproval,
    isCancelledMessage,
  );
  const result = toolResponse?.toolResult;
  // Web calls are summarized before the early return below, since hooks have to run in the same
  // order on every render. The summary is falsy for a call that is no web tool.
  const web = useMemo(
    () =>
      summarizeWebTool(
        name,
        args,
        status,
        toolResultContents(result),
        structuredOnlyResult(result),
      ),
    [name, args, status, result],
  );
  const webIcon = web?.search ? Search : Globe;

  // A web call that has neither sources nor an empty result yet, such as one still running, goes
  // on to the full row.
  if (web && (web.sources.length > 0 || web.empty) && !isDetailed) {
    // Only a search tells its count, for example '3 个来源' for three sources. Where nothing was
    // found the detail says that instead, and without chips the row can't be opened.
    const found = web.search ? `${web.sources.length} 个来源` : undefined;
    return (
      <StepRow
        status={status}
        label={web.label}
        hint={web.label}
        detail={web.empty ? '未找到网页' : found}
        icon={webIcon}
        defaultOpen={!defaultCollapsed}
      >
        {web.sources.length > 0 && <WebSourceChips sources={web.sources} />}
      </StepRow>
    );
  }

  // Its command flag also decides how the input is captioned and how the result is printed.
  const activity = describeToolActivity(name, args, status);
  // Needs the response as well as the arguments, so the list can change when the result arrives.
  const changes = fileChangesFromToolCall(name, args, toolResponse);
  // A stranger's tool goes by its own name, whatever it has changed.
  const named = foreignToolTitle(name) ? [] : changes;
  // Gets the unfiltered changes, unlike the label, so a foreign tool that changed files can still
  // have an icon that fits them.
  const icon = toolIcon(name, activity, changes);
  // Drawn in one of two places: inside the body when the step is part of a list, or below the row,
  // where the files can be seen without opening it.
  const files = changes.length > 0 && (
    <FileChangeList changes={changes} request={toolResponse?.id} />
  );
  // The tool's name is masked for the tooltip too, since it comes from the call. The full row
  // starts open only for detailed responses outside a list, whereas the short web row starts open
  // whenever it is outside a list.
  return (
    <>
      <StepRow
        status={status}
        label={web?.label ?? <ToolLabel {...toolCallLabel(activity, named)} />}
        hint={web?.label ?? redactSecrets(name)}
        detail={toolCallDetail(status, toolProgress(notifications))}
        icon={web ? webIcon : icons[icon]}
        iconClassName={!web && icon === 'delegated' ? 'text-text-warning' : undefined}
        defaultOpen={isDetailed && !defaultCollapsed}
      >
        <div className="grid min-w-0 grid-cols-[minmax(0,1fr)] gap-2 py-1 text-sm">
          {defaultCollapsed && files}
          {web && web.sources.length > 0 && <WebSourceChips sources={web.sources} />}
          <ToolCallInput name={name} args={args} isCommand={activity.command} />
          <ToolCallOutput
            response={toolResponse}
            notifications={notifications}
            status={status}
            isCommand={activity.command}
          />
        </div>
      </StepRow>
      <SubagentLines notifications={notifications} />
      {!defaultCollapsed && files}
    </>
  );
}

/**
 * The subject, such as a file or a command, is set in a fixed-width font and left out with its
 * space when there is none.
 */
function ToolLabel({ action, subject }: ToolCallLabel) {
  return (
    <>
      {action}
      {subject && (
        <>
          {' '}
          <span className="ml-1 font-mono text-xs text-text-secondary [text-autospace:no-autospace]">
            {subject}
          </span>
        </>
      )}
    </>
  );
}

/**
 * Arguments that are themselves the command, and so are shown without their key.
 */
const COMMAND_KEYS = new Set(['cmd', 'command', 'script']);

function ToolCallInput({
  name,
  args,
  isCommand,
}: {
  name: string;
  args: JsonObject;
  isCommand: boolean;
}) {
  // A program goes to its own view before the arguments are listed, since its code would be hard
  // to read as one value in a list.
  const program = toolCode(name, args);
  if (program) return <CodeExecutionView code={program.code} toolGraph={program.graph} />;
  // Each value is masked together with its key, because a key such as api_key can mark a value
  // that looks harmless by itself.
  const lines = Object.entries(args).map(([key, value]) => {
    const text = redactToolValue(key, value);
    // For a command with { command: 'ls', cwd: '/a' } the lines are 'ls' and 'cwd = /a'. In a tool
    // that is no command, 'command' keeps its key like any other argument.
    return isCommand && COMMAND_KEYS.has(key) ? text : `${key} = ${text}`;
  });
  // A call without arguments gets no section, not an empty box with a caption.
  if (lines.length === 0) return null;
  return (
    <OutputSection caption={isCommand ? '命令' : '调用参数'}>
      <OutputText text={lines.join('\n')} className="max-h-60" />
    </OutputSection>
  );
}

function emptyCaption(status: ToolCallStatus): string | undefined {
  if (status === 'success') return '工具已返回，无可显示的输出';
  if (status === 'running') return '等待工具返回…';
  if (status === 'error') return '执行失败，工具未返回错误详情';
  // The remaining statuses, such as pending, use the same words as the detail in the row. The list
  // is empty because progress has no place here.
  return toolCallDetail(status, []);
}

interface ToolCallOutputProps {
  response: ToolResponsePart | undefined;
  notifications: readonly ToolNotification[];
  status: ToolCallStatus;
  isCommand: boolean;
}

function ToolCallOutput({ response, notifications, status, isCommand }: ToolCallOutputProps) {
  const { formatMessage } = useIntl();
  const logs = toolLogs(notifications);
  // Once there is a response, it takes the place of the live output, so the same text isn't shown
  // twice.
  const liveOutput = response ? '' : liveOutputText(notifications);
  const contents = toolResultContents(response?.toolResult);
  const structured = structuredOnlyResult(response?.toolResult);
  const isRunning = status === 'running';
  // Logs and progress bars don't count as output. A running call with logs but no output still
  // says that it waits for the tool.
  const isEmpty = contents.length === 0 && structured === undefined && !liveOutput;
  // Looked up only when the call no longer runs, so the button that opens the subagent's session
  // does not appear before that.
  const subagent = isRunning ? null : toolCallSubagentSessionId(response, notifications);
  // Progress bars give way as soon as there are contents to show. The structured result is
  // compared with undefined, so a falsy value would still be drawn.
  return (
    <>
      {logs.length > 0 && <ToolLogPanel logs={logs} working={isRunning} isStartExpanded />}
      {liveOutput && <LiveOutputPanel output={liveOutput} />}
      {isRunning &&
        contents.length === 0 &&
        toolProgress(notifications).map(({ key, ...bar }) => (
          <ToolProgressBar key={key} {...bar} />
        ))}
      {contents.length > 0 && (
        <OutputSection caption={status === 'error' ? '错误信息' : '执行结果'}>
          {contents.map((item, index) => (
            <ToolResultContentView key={index} result={item} isPrinted={isCommand} />
          ))}
        </OutputSection>
      )}
      {structured !== undefined && (
        <OutputSection caption="执行结果">
          <OutputText text={redactToolValue('', structured)} />
        </OutputSection>
      )}
      {isEmpty && <OutputCaption>{emptyCaption(status)}</OutputCaption>}
      {subagent && (
        <Button
          variant="outline"
          size="sm"
          className="w-full"
          onClick={() =>
            desktopBridge.createChatWindow({ resumeSessionId: subagent, viewType: 'pair' })
          }
        >
          {formatMessage(toolCallWithResponseMessages.viewSubagentSession)}
        </Button>
      )}
    </>
  );
}

/**
 * Stands outside the foldable row, so what each subagent does can be followed while the step is
 * closed.
 */
function SubagentLines({ notifications }: { notifications: readonly ToolNotification[] }) {
  // Holds one entry per subagent id, with its latest tool. Without subagent logs it is empty and
  // nothing is drawn.
  const activities = subagentActivities(toolLogs(notifications));
  return [...activities].map(([id, text]) => (
    <div key={id} className="flex min-h-7 min-w-0 items-center gap-2 text-sm text-text-secondary">
      <Bot aria-hidden className="size-[15px] shrink-0 text-text-warning" />
      <span className="min-w-0 truncate">
        子代理 {id} · {text}
      </span>
    </div>
  ));
}
