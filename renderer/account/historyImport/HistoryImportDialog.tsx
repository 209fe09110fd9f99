/*
 * Leads through an import of conversations: it scans when it opens, lets the user choose sources,
 * runs the import and shows the result. `HistoryImport` holds the whole course in its store, and
 * the components only draw its state and call its methods. The phase decides which parts and which
 * buttons appear. While an import runs, the dialog is busy and the only button is the one that
 * stops it.
 */
import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Checkbox } from '../../shell/ui/Checkbox.tsx';
import { DialogFooter } from '../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { ProgressBar } from '../../shell/ui/ProgressBar.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import {
  chosenCount,
  describeSource,
  HistoryImport,
  historyImportSources,
  type HistoryImportState,
  isImporting,
  processedCount,
} from './historyImport.ts';

interface HistoryImportDialogProps {
  username: string;
  close: () => void;
}

/** Brings over the conversations that other agent programs keep on this computer. */
export function HistoryImportDialog({ username, close }: HistoryImportDialogProps) {
  // One flow for each opened dialog; a later change of `username` does not reach it.
  const [flow] = useState(() => new HistoryImport(username));
  const state = useStore(flow.state);
  useEffect(() => {
    void flow.scan();
    // Handed over without its object, as `flow.stop` is below, so both must work when they are
    // called as plain functions.
    return flow.close;
  }, [flow]);

  const { phase, scan } = state;
  const body = useRef<HTMLDivElement>(null);
  // The button that was pressed gives way to others, and the focus must stay in the dialog.
  useLayoutEffect(() => {
    // When the focused button is removed, the browser falls back to the page's body. Only then is
    // the focus moved, so it is not taken from a control that still has it.
    if (document.activeElement === document.body) body.current?.focus();
  }, [phase]);

  return (
    <DialogFrame
      title="迁移会话记录"
      description="从本机导入到 Orvane 的会话历史，保留原记录。导入后可以继续对话。"
      // The progress draws often, and blurring the whole window each time takes long.
      overlayClassName="backdrop-blur-none"
      busy={isImporting(state)}
      onClose={close}
    >
      <div ref={body} tabIndex={-1} className="grid gap-4 shadow-none outline-none">
        {phase === 'scan failed' && <ErrorLine text="读取失败，请确认已登录且本地记录可访问。" />}
        {phase === 'scanning' && (
          <output className="flex h-[120px] items-center justify-center gap-2 text-text-secondary">
            <Spinner />
            正在检测本机会话…
          </output>
        )}
        {scan && (
          <>
            <Sources state={state} onToggle={(source) => flow.toggle(source)} />
            <p className="text-xs text-pretty text-text-tertiary">
              仅导入本机可读取的对话文字。不会执行历史命令、复制附件或上传到云端。导入记录与本机其他会话一样保存在当前
              Windows 用户下。
            </p>
            {phase !== 'scanned' && <Progress state={state} />}
          </>
        )}
      </div>
      <DialogFooter>
        <Buttons flow={flow} state={state} close={close} />
      </DialogFooter>
    </DialogFrame>
  );
}

interface SourcesProps {
  state: HistoryImportState;
  onToggle: (source: string) => void;
}

function Sources({ state, onToggle }: SourcesProps) {
  return (
    <ul className="divide-y rounded-lg border">
      {historyImportSources.map((source) => {
        // False for a source that was not found as well as for a count of 0. Such a source is
        // never shown as checked, even if it is among the selected ones.
        const hasCandidates = Boolean(state.found[source]);
        return (
          <li key={source}>
            <Checkbox
              className="items-center px-3 py-2.5"
              checked={hasCandidates && state.selected.includes(source)}
              disabled={!hasCandidates || state.phase !== 'scanned'}
              onChange={() => onToggle(source)}
            >
              <span className="flex flex-wrap justify-between gap-x-4">
                {source}
                <span className="text-text-secondary tabular-nums">
                  {describeSource(state, source)}
                </span>
              </span>
            </Checkbox>
          </li>
        );
      })}
    </ul>
  );
}

/**
 * Always names the successes, and the other counts only above zero. An import that ended with 5
 * imported, 0 empty and 1 failed reads `迁移结束 · 成功 5 条 · 失败 1 条`.
 */
function describeProgress(state: HistoryImportState, chosen: number): string {
  const { imported, empty, failed } = state.counts;
  const ended = state.wasStopped ? '已停止' : '迁移结束';
  return [
    isImporting(state) ? `正在迁移 ${processedCount(state)} / ${chosen}` : ended,
    `成功 ${imported} 条`,
    ...(empty > 0 ? [`无正文 ${empty} 条`] : []),
    ...(failed > 0 ? [`失败 ${failed} 条`] : []),
  ].join(' · ');
}

/**
 * Drawn once there is a scan result and the phase has moved past `scanned`. The line of text is
 * also the name of the bar, through the shared id.
 */
function Progress({ state }: { state: HistoryImportState }) {
  const label = useId();
  const chosen = chosenCount(state);
  // The closing hints wait for this, as the counts may still grow before it.
  const hasEnded = state.phase === 'finished';
  return (
    <section className="grid gap-2">
      <ProgressBar max={chosen} value={processedCount(state)} aria-labelledby={label} />
      {/* Not every single conversation is worth an announcement. */}
      <p id={label} aria-live={hasEnded ? 'polite' : 'off'} className="tabular-nums">
        {describeProgress(state, chosen)}
      </p>
      {hasEnded && state.counts.imported > 0 && (
        <p className="text-text-secondary">在「会话历史」中按来源名称搜索，如 [Codex]。</p>
      )}
      {hasEnded && state.counts.failed > 0 && (
        <p className="text-text-secondary">
          请在原应用停止写入后重新检测，已成功的会话会自动跳过。
        </p>
      )}
    </section>
  );
}

interface ButtonsProps {
  flow: HistoryImport;
  state: HistoryImportState;
  close: () => void;
}

function Buttons({ flow, state, close }: ButtonsProps) {
  const { phase } = state;
  if (isImporting(state)) {
    // Stopping still counts as importing, so the button stays in place, disabled, until the phase
    // changes.
    const isStopping = phase === 'stopping';
    return (
      <Button variant="outline" disabled={isStopping} onClick={flow.stop}>
        {isStopping ? '正在停止…' : '停止迁移'}
      </Button>
    );
  }
  // From here on nothing is being imported. A finished import or a failed scan offers a new scan,
  // `scanned` offers the import, and closing is possible in each of these phases. With nothing
  // chosen, the import button is disabled.
  const chosen = chosenCount(state);
  const hasEnded = phase === 'finished';
  return (
    <>
      {(hasEnded || phase === 'scan failed') && (
        <Button variant="outline" onClick={() => void flow.scan()}>
          重新检测
        </Button>
      )}
      <Button variant={hasEnded ? 'default' : 'outline'} onClick={close}>
        {hasEnded ? '完成' : '关闭'}
      </Button>
      {phase === 'scanned' && (
        <Button disabled={chosen === 0} onClick={() => void flow.run()}>
          一键迁移（{chosen}）
        </Button>
      )}
    </>
  );
}
