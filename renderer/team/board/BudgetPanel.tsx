/*
 * Shows the points used in a week beside a budget that the user sets, with a form to change it.
 * The panel reads the budget from storage when it mounts and then draws from its own copy, while
 * the used points are worked out from the tasks at each drawing. The form checks the typed text,
 * lets the panel store the number, and closes only once that has succeeded. The budget stops
 * nothing here: it changes only the texts and the bar.
 */
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { formatPoints } from '../../account/shop/formats.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { ProgressBar } from '../../shell/ui/ProgressBar.tsx';
import { expertRoles } from '../../../shared/expertRoles.ts';
import {
  parseBudget,
  type PlanWeek,
  pointsOfWeek,
  readWeeklyBudget,
  saveWeeklyBudget,
} from './weeklyPlan.ts';
import type { WorkbenchTask } from './workbenchTasks.ts';

interface BudgetPanelProps {
  budgetKey: string;
  week: PlanWeek;
  /** The tasks of all weeks. */
  tasks: readonly WorkbenchTask[];
}

function describeBudget(used: number, budget: number): string {
  // 0 stands for no budget, so it is handled before the comparison; otherwise the first point used
  // would read as overspending.
  if (!budget) return '尚未设置本周预算';
  // With 12.5 used of 10 this tells 2.5 too many; with exactly 10 used, the line below tells 0
  // left.
  if (used > budget) return `超出预算 ${formatPoints(used - budget)} 积分`;
  return `预算剩余 ${formatPoints(budget - used)} 积分`;
}

/** What the week's drafts have cost, beside what the user means to spend. */
export function BudgetPanel({ budgetKey, week, tasks }: BudgetPanelProps) {
  // The initializer runs only at mount, so another `budgetKey` needs a new mount to show its own
  // budget.
  const [budget, setBudget] = useState(() => readWeeklyBudget(budgetKey));
  const [isOpen, setOpen] = useState(false);
  const opener = useRef<HTMLButtonElement>(null);
  const { used, byRole } = pointsOfWeek(tasks, week);
  const close = () => {
    // The drawing without the form is finished before the focus moves, so the opener gets it after
    // the focused field has gone.
    flushSync(() => setOpen(false));
    opener.current?.focus();
  };
  return (
    <section aria-label="积分预算" className="grid gap-2 rounded-lg border p-4">
      <header className="flex flex-wrap items-center gap-x-2">
        <h4 className="flex-1 font-semibold whitespace-nowrap">积分预算</h4>
        <Button
          ref={opener}
          variant="outline"
          size="xs"
          aria-expanded={isOpen}
          onClick={() => setOpen(true)}
        >
          {budget ? '调整预算' : '设置预算'}
        </Button>
      </header>
      <p className="tabular-nums">
        已用 {formatPoints(used)}
        {budget > 0 && ` / ${formatPoints(budget)}`} 积分
      </p>
      {budget > 0 && (
        <ProgressBar aria-label="已用预算" max={budget} value={Math.min(used, budget)} />
      )}
      <p className="text-xs text-text-secondary tabular-nums">{describeBudget(used, budget)}</p>
      {isOpen && (
        <BudgetForm
          budget={budget}
          save={(chosen) => {
            // Storage comes first: when it throws, the shown budget stays as it was and the form
            // tells of the failure.
            saveWeeklyBudget(budgetKey, chosen);
            setBudget(chosen);
          }}
          close={close}
        />
      )}
      <ul className="text-text-secondary">
        {byRole.map(({ role, points }) => (
          <li key={role} className="flex tabular-nums">
            <span className="flex-1">{expertRoles[role].name}</span>
            {formatPoints(points)} 积分
          </li>
        ))}
      </ul>
      <p className="text-xs text-pretty text-text-tertiary">含本周已记录于草稿版本的用量。</p>
    </section>
  );
}

interface BudgetFormProps {
  budget: number;
  /** Fails when the storage refuses it. */
  save: (budget: number) => void;
  close: () => void;
}

function BudgetForm({ budget, save, close }: BudgetFormProps) {
  // A budget of 0 opens as an empty field, not as "0".
  const [typed, setTyped] = useState(budget ? String(budget) : '');
  const [error, setError] = useState('');
  const submit = () => {
    const chosen = parseBudget(typed);
    // 0 is a valid choice that clears the budget, so only `undefined` counts as refused here; a
    // test for falsy values would refuse 0 too.
    if (chosen === undefined) {
      setError('请输入 0–1,000,000 积分，填写 0 清除预算。');
      return;
    }
    try {
      save(chosen);
    } catch {
      setError('本机暂时无法保存预算。');
      return;
    }
    // Closing unmounts the form, so the typed text and the error need no reset: the next opening
    // starts from the saved budget.
    close();
  };
  return (
    <Form className="grid gap-2" onSubmit={submit}>
      <Field label="本周预算积分" hint="仅用于本机规划，不改变账户余额。" error={error}>
        <Input
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user has just asked for this form
          autoFocus
          inputMode="decimal"
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
      </Field>
      <footer className="flex justify-end gap-2">
        <Button variant="outline" size="xs" onClick={close}>
          取消
        </Button>
        <Button type="submit" size="xs">
          保存
        </Button>
      </footer>
    </Form>
  );
}
