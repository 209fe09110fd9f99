/*
 * Draws one table row for each expert role, with its workflow, the decisions left to the user and
 * a current task. The tasks come in as props and are matched to roles on each render, so nothing
 * is stored here. A role with an unpublished task gets a button that opens it, and a role without
 * one gets a button that starts a new task. Both actions go back to the parent through callbacks.
 */
import { Plus } from 'lucide-react';
import { Button } from '../../shell/ui/Button.tsx';
import { EmployeePortrait } from '../EmployeePortrait.tsx';
import { type ExpertRoleKey, expertRoles } from '../../../shared/expertRoles.ts';
import { PageHeading } from './PageHeading.tsx';
import { expertRoleKeys } from './roleTasks.ts';
import { userDecisionOf } from './roleUserDecisions.ts';
import { cellClass, OpenTaskButton, RoleTable } from './RoleTable.tsx';
import type { WorkbenchTask } from './workbenchTasks.ts';

interface RoleHandoffProps {
  tasks: readonly WorkbenchTask[];
  /**
   * Receives the role of the row, so that the new task can start with it.
   */
  onCreate: (role: ExpertRoleKey) => void;
  onEdit: (id: string) => void;
}

/** Who does what, what stays with the user, and what each role works on. */
export function RoleHandoff({ tasks, onCreate, onEdit }: RoleHandoffProps) {
  // Published tasks are finished and do not count as current work. A role whose tasks are all
  // published is offered a new one.
  const open = tasks.filter(({ status }) => status !== 'published');
  return (
    <div className="px-5 py-4">
      <PageHeading title="执行分工">
        选择岗位安排任务，或打开该岗位最近的待办。生成费用、内容定稿与对外发布均由你确认。
      </PageHeading>
      <RoleTable label="执行分工" heads={['岗位', '员工负责', '你来决定', '当前任务']}>
        {expertRoleKeys.map((role) => {
          const { name, workflow } = expertRoles[role];
          // The first match wins, so the order of `tasks` decides which one is shown. With a
          // published, a review and a draft task of one role, in that order, the review task
          // appears.
          const task = open.find((candidate) => candidate.role === role);
          return (
            <tr key={role} className="border-b last:border-b-0">
              <th scope="row" className={`${cellClass} font-normal whitespace-nowrap`}>
                <span className="flex items-center gap-2">
                  <EmployeePortrait role={role} size={28} />
                  {name}
                </span>
              </th>
              <td className={`${cellClass} text-pretty text-text-secondary`}>{workflow}</td>
              <td className={`${cellClass} text-pretty text-text-secondary`}>
                {userDecisionOf(role)}
              </td>
              <td className={`${cellClass} w-44`}>
                {task ? (
                  <OpenTaskButton task={task} className="max-w-40" onEdit={onEdit} />
                ) : (
                  <Button
                    variant="ghost"
                    size="xs"
                    aria-label={`分配任务：${name}`}
                    onClick={() => onCreate(role)}
                  >
                    <Plus aria-hidden />
                    分配任务
                  </Button>
                )}
              </td>
            </tr>
          );
        })}
      </RoleTable>
    </div>
  );
}
