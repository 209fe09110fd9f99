/*
 * Shows the usual loading line while a session is busy, and replaces it with a report once 30
 * seconds have passed since the last activity. A hook turns the time of that activity into idle
 * seconds, and these choose between the two forms. The report names what the turn waits for,
 * judged by running subagents first and by the messages otherwise. Both forms can carry the same
 * stop button.
 */
import { Hourglass } from 'lucide-react';
import { use, useEffect, useState } from 'react';
import { isModelWait } from '../../shared/modelWait.ts';
import type { ChatState } from '../agent/conversation/snapshot.ts';
import type { Message } from '../agent/message.ts';
import { Button } from '../shell/ui/Button.tsx';
import { LoadingIndicator } from '../shell/LoadingIndicator.tsx';
import { DelegationContext } from '../workspace/delegation.ts';
import { classifyStall, formatIdleTime, type StallKind } from './stall.ts';

const STALL_MS = 30_000;

const statusTexts: Readonly<Record<StallKind, string>> = {
  tool: '等待工具返回结果',
  afterTool: '等待模型继续回复',
  model: '等待模型返回内容',
};
const WITHOUT_TOOLS = '本轮尚未发起工具调用。可以继续等待，或停止后切换模型再试。';
const WITH_TOOLS = '本轮已调用工具。停止后请先核对执行结果，避免重复操作。';
const COSTS = '已产生的模型用量仍可能计费。';

/** Whole seconds without a sign of life, from the moment that they count as a stall. */
function useIdleSeconds(since: number | undefined): number {
  // Starting at 0 makes the first difference far below zero, which counts as no stall. The same
  // holds after new activity, when now is still older than since.
  const [now, setNow] = useState(0);
  useEffect(() => {
    if (since === undefined) return;
    let timer: ReturnType<typeof setTimeout>;
    const look = () => {
      setNow(Date.now());
      // The timer variable is overwritten at each tick, so that the cleanup always clears the
      // pending one and ends the chain.
      timer = setTimeout(look, 1000);
    };
    // Nothing is rendered until the stall is due: with activity 12 seconds ago the first look
    // comes after 18 seconds. If the time is already up, it comes at once.
    timer = setTimeout(look, Math.max(0, since + STALL_MS - Date.now()));
    return () => clearTimeout(timer);
  }, [since]);
  return since === undefined ? 0 : Math.floor((now - since) / 1000);
}

interface StallIndicatorProps {
  chatState: ChatState;
  /** The progress text of the run. */
  message?: string | undefined;
  messages: readonly Message[];
  /** Milliseconds since the epoch. */
  lastActivityAt?: number | undefined;
  onStop: () => void;
}

/** What a busy session does; after half a minute without progress, what it waits for. */
export function StallIndicator({
  chatState,
  message,
  messages,
  lastActivityAt,
  onStop,
}: StallIndicatorProps) {
  const isWorking = chatState === 'thinking' || chatState === 'streaming';
  // Other states pass undefined, which stops the timer and gives 0 seconds.
  const seconds = useIdleSeconds(isWorking ? lastActivityAt : undefined);
  const stopButton = (
    <Button size="xs" variant="outline" onClick={onStop}>
      停止本轮
    </Button>
  );
  if (seconds * 1000 < STALL_MS) {
    const indicator = <LoadingIndicator chatState={chatState} message={message} />;
    // When the progress text says that the model is being waited for, the user can stop without
    // sitting through the 30 seconds.
    if (!isWorking || !isModelWait(message)) return indicator;
    return (
      <div className="flex items-center gap-3">
        {indicator}
        {stopButton}
      </div>
    );
  }

  // Unlike other hooks, use may be called after an early return.
  const hasSubagents = [...use(DelegationContext).latest.values()].some(
    ({ state }) => state === '工作中',
  );
  // A subagent still at work counts as a running tool, whatever the messages say. The kind also
  // picks the advice below: only "model" means that no tool was called in this turn.
  const kind = hasSubagents ? 'tool' : classifyStall(messages);
  return (
    <div className="grid grid-cols-[16px_1fr_auto] items-center gap-x-2 gap-y-0.5 text-sm">
      <Hourglass aria-hidden className="size-3.5 text-text-warning" />
      <span className="min-w-0">
        <output aria-busy={kind !== 'tool'}>{statusTexts[kind]}</output>{' '}
        <span className="text-text-secondary tabular-nums">
          已 {formatIdleTime(seconds)} 无新进展
        </span>
      </span>
      {stopButton}
      <p className="col-span-2 col-start-2 text-xs text-pretty text-text-tertiary">
        {kind === 'model' ? WITHOUT_TOOLS : WITH_TOOLS}
        {COSTS}
      </p>
    </div>
  );
}
