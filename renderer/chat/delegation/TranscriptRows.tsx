/*
 * Draws a sub-agent's transcript from rows that are already parsed and masked. The kind of a row
 * chooses its form: a task is a plain box, an operation a line that may unfold, and replies and
 * results are Markdown under the agent's name. Results are numbered as versions in order of
 * appearance, and once there are two, the last two can be compared side by side.
 */
import { CircleCheck, Wrench } from 'lucide-react';
import { memo } from 'react';
import { AgentAvatar } from '../../team/AgentAvatar.tsx';
import { Disclosure, DisclosureBody, disclosureLine } from '../../shell/ui/Disclosure.tsx';
import { MarkdownContent } from '../markdown/MarkdownContent.tsx';
import type { TranscriptRow } from './subagentTranscript.ts';

/**
 * Tool output and compared versions share this style. Line breaks are kept, long words wrap, and a
 * long text scrolls in its own box and does not stretch the pane.
 */
const plain =
  'max-h-60 overflow-y-auto text-xs wrap-anywhere whitespace-pre-wrap text-text-secondary';

function Operation({ text, failed, detail }: TranscriptRow) {
  const summary = (
    <>
      <Wrench aria-hidden className="size-3.5 shrink-0" />
      <span className="truncate">{text}</span>
      {failed && <span className="-ml-1 shrink-0 text-text-danger">· 未成功</span>}
    </>
  );
  // A missing or empty detail leaves nothing to unfold, so the summary becomes a plain line. The
  // title still gives the full text, which the line may truncate.
  if (!detail)
    return (
      <p title={text} className={disclosureLine}>
        {summary}
      </p>
    );
  return (
    <div>
      <Disclosure summary={summary} hint={text}>
        <DisclosureBody>
          <pre className={plain}>{detail}</pre>
        </DisclosureBody>
      </Disclosure>
    </div>
  );
}

/** `version` counts the results up to this row. */
const Row = memo(function Row({
  name,
  version,
  ...row
}: TranscriptRow & { name: string; version: number }) {
  const { kind, text } = row;
  if (kind === '操作') return <Operation {...row} />;
  if (kind === '任务') {
    return (
      <p className="ov-agent-task my-1 rounded-lg bg-background-tertiary px-3 py-2 wrap-anywhere whitespace-pre-wrap">
        {text}
      </p>
    );
  }
  return (
    <section className="my-1">
      <h3 className="mb-1 flex min-h-7 items-center gap-2 font-semibold">
        <AgentAvatar name={name} />
        {kind === '结果' ? `${name} · 第 ${version} 版` : name}
        {kind === '结果' && (
          <CircleCheck aria-hidden className="size-3.5 shrink-0 text-text-success" />
        )}
      </h3>
      <div className="ov-agent-reply">
        <MarkdownContent content={text} />
      </div>
    </section>
  );
});

/**
 * Needs at least two results, which the caller checks. With five, the slice holds the fourth and
 * fifth, and the headings come out as 5 - 1 + 0 = 4 and 5 - 1 + 1 = 5.
 */
function LastTwoVersions({ results }: { results: readonly TranscriptRow[] }) {
  return (
    <div>
      <Disclosure summary="对照最近两版成果">
        <div className="grid grid-cols-2 gap-2">
          {results.slice(-2).map(({ text }, index) => (
            <section key={index} className="min-w-0 rounded-lg border p-2">
              <h4 className="mb-1 text-xs font-semibold">第 {results.length - 1 + index} 版</h4>
              <pre className={`${plain} font-sans`}>{text}</pre>
            </section>
          ))}
        </div>
      </Disclosure>
    </div>
  );
}

/** What a sub-agent was asked, did and answered. */
export function TranscriptRows({ rows, name }: { rows: readonly TranscriptRow[]; name: string }) {
  // The filter keeps the same row objects, so indexOf finds a result by identity. For task,
  // result, task, result the versions are 0, 1, 0, 2; the 0 of other rows is never displayed.
  const results = rows.filter(({ kind }) => kind === '结果');
  // Each reading parses all rows anew. Spreading them into string, boolean and number props lets
  // memo see equal values and skip the rows that did not change, Markdown included; passing the
  // row object itself would defeat that.
  return (
    <>
      {rows.map((row, index) => (
        <Row key={index} {...row} name={name} version={results.indexOf(row) + 1} />
      ))}
      {results.length > 1 && <LastTwoVersions results={results} />}
    </>
  );
}
