/*
 * Shows the reading figures of one account for a chosen day and can hand them to an employee as
 * text. The date field and the form drive a query store made when the panel mounts; its state
 * comes back as a spinner, an error or figures, at most one of them at a time. The figures go to
 * the table as rows, and to the hand-over as a text that is built only when the button is pressed.
 */
import { useId, useState } from 'react';
import type { ChannelAccount } from '../../../shared/channelAccounts.ts';
import { FIRST_STATISTICS_DATE, yesterdayInShanghai } from '../../../shared/publishingChannels.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { type ArticleRow, createArticleMetrics, describeMetrics } from './articleMetrics.ts';

interface Analyst {
  readonly id: string;
  readonly name: string;
}

interface WeChatMetricsPanelProps {
  /** Asks the workbench area `publishing`. */
  request: WorkbenchRequester;
  /** Another account starts the panel afresh. */
  account: ChannelAccount;
  /** Who can think about the figures. */
  employees: readonly Analyst[];
  /** Hands them the figures as a text. */
  onAnalyse?: ((employeeId: string, text: string) => void) | undefined;
}

/** How many people have read the articles that an official account published on a day. */
export function WeChatMetricsPanel(props: WeChatMetricsPanelProps) {
  // The key mounts everything anew for another account. Without it the query below would go on
  // asking for the former account and keep showing its figures.
  return <AccountMetrics key={props.account.key} {...props} />;
}

function AccountMetrics({ request, account, employees, onAnalyse }: WeChatMetricsPanelProps) {
  // Made on the first render only, so it holds on to the request and account of that moment. A
  // later account object with the same key does not reach it.
  const [query] = useState(() => createArticleMetrics(request, account));
  const { date, isReading, error, metrics } = useStore(query.state);
  // This comes from the current prop, so an account that loses its connection locks the controls
  // at once, while figures already read stay visible.
  const isUsable = account.state === 'connected';
  return (
    <div className="@container grid grid-cols-1 gap-3 text-sm">
      {!isUsable && <p>请先连接公众号。此接口需要数据统计权限。</p>}
      <Form className="grid gap-3" onSubmit={() => void query.read()}>
        <p className="text-pretty text-text-secondary">
          按文章发表日期查询该账号的累计阅读、分享和点赞人数。
        </p>
        <p className="wrap-anywhere">
          当前账号 <b>{account.name}</b>
        </p>
        <div className="flex flex-wrap items-end gap-2">
          <Field label="文章发表日期">
            <Input
              type="date"
              lang="zh-CN"
              required
              className="w-40 tabular-nums"
              min={FIRST_STATISTICS_DATE}
              max={yesterdayInShanghai()}
              disabled={!isUsable}
              value={date}
              onChange={({ target }) => query.setDate(target.value)}
            />
          </Field>
          <Button type="submit" disabled={isReading || !isUsable || !date}>
            {isReading && <Spinner className="size-4" />}
            {isReading ? '正在查询…' : '查询公众号文章数据'}
          </Button>
        </div>
      </Form>
      <ErrorLine text={error} />
      {metrics && (
        <>
          {metrics.delayed && <p className="text-text-secondary">微信提示统计数据有延迟。</p>}
          {metrics.rows.length > 0 ? (
            <ArticleTable rows={metrics.rows} />
          ) : (
            <p className="text-text-secondary">该日暂无已发表文章数据。</p>
          )}
          {metrics.rows.length > 0 && onAnalyse && employees.length > 0 && (
            <AnalysisHandOver
              employees={employees}
              disabled={!isUsable}
              onChoose={(id) => onAnalyse(id, describeMetrics(metrics))}
            />
          )}
        </>
      )}
    </div>
  );
}

const counts = new Intl.NumberFormat('zh-CN');
const figures = { read: '阅读', share: '分享', likes: '点赞' } as const;
/**
 * Object.keys returns plain strings, hence the cast. Its order sets the order of the columns in
 * both head and body, and each key must also be a field of ArticleRow.
 */
const figureKeys = Object.keys(figures) as (keyof typeof figures)[];
const figureClass = 'py-1.5 pl-4 text-right align-top tabular-nums';

const ArticleTable = ({ rows }: { rows: readonly ArticleRow[] }) => (
  <table aria-label="公众号文章数据" className="w-full">
    <thead className="border-b text-xs text-text-tertiary">
      <tr>
        <th scope="col" className="py-1.5 text-left font-normal">
          文章
        </th>
        {figureKeys.map((key) => (
          <th key={key} scope="col" className={`${figureClass} font-normal whitespace-nowrap`}>
            {figures[key]}
          </th>
        ))}
      </tr>
    </thead>
    <tbody>
      {rows.map((row, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- the table is drawn anew when it changes
        <tr key={index} className="border-b last:border-b-0">
          <th scope="row" className="py-1.5 text-left font-normal wrap-anywhere">
            {row.title}
          </th>
          {figureKeys.map((key) => {
            // Only a missing figure becomes a dash. A reported 0 is shown as 0, and 12345 as
            // 12,345.
            const figure = row[key];
            return (
              <td key={key} className={figureClass}>
                {figure === undefined ? '—' : counts.format(figure)}
              </td>
            );
          })}
        </tr>
      ))}
    </tbody>
  </table>
);

/**
 * The list must not be empty, since its first entry is used without a check. The panel renders
 * this part only when there is at least one employee.
 */
interface AnalysisHandOverProps {
  employees: readonly Analyst[];
  disabled: boolean;
  onChoose: (employeeId: string) => void;
}

function AnalysisHandOver({ employees, disabled, onChoose }: AnalysisHandOverProps) {
  // The id is kept, not the employee, and is looked up in the current list on each render. If the
  // chosen one leaves, the first takes over; if they return, they are selected again.
  const [chosen, setChosen] = useState('');
  const id = useId();
  // Whoever was chosen may have left the team.
  const employee = employees.find((one) => one.id === chosen) ?? employees[0]!;
  // The select and the button both use the employee found above instead of the stored id, so the
  // figures go to the person who is shown.
  return (
    <div className="grid gap-1">
      <label htmlFor={id}>分析员工</label>
      <div className="flex gap-2">
        <Select
          id={id}
          className="h-8 flex-1 text-sm"
          value={employee.id}
          options={employees.map((one) => ({ value: one.id, label: one.name }))}
          onValueChange={setChosen}
        />
        <Button
          variant="outline"
          size="sm"
          disabled={disabled}
          onClick={() => onChoose(employee.id)}
        >
          交给员工分析
        </Button>
      </div>
    </div>
  );
}
