/*
 * Lets the user list tasks, one per line, and turns them into a prompt for the text box. First the
 * tools of the session are checked; a problem replaces the whole form with an alert. The typed
 * text is the only state: the task count, the length limit and the unsaved edits are derived from
 * it at each render.
 */
import { Network } from 'lucide-react';
import { useState } from 'react';
import { useLoaded } from '../../lib/useLoaded.ts';
import { closeForm, useFormEdits } from '../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { LongestText, Textarea } from '../../shell/ui/Input.tsx';
import { buildDelegationPrompt, findDelegationProblem, taskLines } from './delegationPrompt.ts';

/**
 * Names this form among the unsaved edits; registering and closing must use the same name.
 */
const TASKS = 'sub-agent tasks';
const LONGEST_TASKS = 4_000;
const ASK_ONLY = '仅问答模式下无法分配子代理，请先在「模式」里关闭仅问答。';

interface DelegateDialogProps {
  /** Null for a chat that does not exist yet. */
  sessionId: string | null;
  /** The chat is for questions only. */
  ask: boolean;
  close: () => void;
  insert: (text: string) => void;
}

/** Writes the request for sub-agents into the text box; nothing starts before it is sent. */
export function DelegateDialog({ sessionId, ask, close, insert }: DelegateDialogProps) {
  const [text, setText] = useState('');
  // Blank lines alone are no edit worth keeping.
  useFormEdits(TASKS, text.trim() !== '');
  // In a chat for questions only the answer is already known, so null is passed and the session is
  // not asked for its tools.
  const found = useLoaded(ask ? null : sessionId, findDelegationProblem).value;
  const problem = ask ? ASK_ONLY : found;
  // `found` is undefined while the check runs, and an empty string means no problem. A chat
  // without a session has nothing to check and is ready at once.
  const isReady = sessionId === null || found === '';
  const tasks = taskLines(text);

  function add() {
    // Closes directly and not through `closeForm`, since the text is moving on and is not being
    // discarded.
    close();
    insert(buildDelegationPrompt(tasks));
  }

  return (
    <DialogFrame
      title={
        <span className="flex items-center gap-2">
          <Network aria-hidden className="size-4.5" strokeWidth={1.75} />
          分配子代理
        </span>
      }
      description="每行填写一项工作，也可以留空，让主智能体拆分你的需求。子代理使用模型会消耗积分。"
      className="sm:max-w-[460px]"
      holdsInput={text !== ''}
      onClose={() => void closeForm(TASKS, close)}
    >
      {problem ? (
        <p role="alert" className="text-sm text-text-danger">
          {problem}
        </p>
      ) : (
        <>
          <Textarea
            aria-label="子代理任务"
            rows={5}
            placeholder={'资料核查，检查引用来源\n文案校对，找出错别字和不通顺的句子'}
            value={text}
            onChange={({ target }) => setText(target.value)}
          />
          <LongestText text={text} limit={LONGEST_TASKS} />
          <div className="flex items-center justify-between gap-2">
            <span className="text-sm text-text-secondary tabular-nums">
              {tasks.length > 0 ? `${tasks.length} 项任务` : '自动拆分'} · 发送后执行
            </span>
            <Button size="sm" disabled={!isReady || text.length > LONGEST_TASKS} onClick={add}>
              {isReady ? '添加到输入框' : '正在检查…'}
            </Button>
          </div>
        </>
      )}
    </DialogFrame>
  );
}
