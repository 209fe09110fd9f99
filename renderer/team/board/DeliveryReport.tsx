/*
 * Draws a table with one row for each group that `groupByRole` yields: the sums of its tasks and a
 * button that opens its first one. Without tasks a hint takes the place of the table.
 */
import { expertRoles } from '../../../shared/expertRoles.ts';
import { PageHeading } from './PageHeading.tsx';
import { groupByRole, sumUpDeliveries } from './roleTasks.ts';
import { cellClass, figureClass, OpenTaskButton, RoleTable } from './RoleTable.tsx';
import type { WorkbenchTask } from './workbenchTasks.ts';

/**
 * These stand in the order of the four number cells in each row, so both must change together. The
 * table gets them twice, among all the heads and on their own.
 */
const figures = ['任务', '版本', '已发布', '积分'];

interface DeliveryReportProps {
  tasks: readonly WorkbenchTask[];
  onEdit: (id: string) => void;
}

export function DeliveryReport({ tasks, onEdit }: DeliveryReportProps) {
  return (
    <div className="px-5 py-4">
      <PageHeading title="运营复盘">
        按当前账号在本机保留的任务和草稿版本统计。发布数来自手工标记，积分只包含已记录的生成用量。
      </PageHeading>
      {tasks.length === 0 ? (
        <p className="text-text-secondary">创建任务后，可以在这里查看各岗位的交付情况。</p>
      ) : (
        <RoleTable label="运营复盘" heads={['岗位', ...figures, '最近创建']} figures={figures}>
          {groupByRole(tasks).map(({ role, tasks: own }) => {
            // The sums cover the whole group, while the button takes `own[0]` without a check: a
            // group must hold at least one task.
            const sums = sumUpDeliveries(own);
            return (
              <tr key={role} className="border-b last:border-b-0">
                <th scope="row" className={`${cellClass} font-normal whitespace-nowrap`}>
                  {expertRoles[role].name}
                </th>
                <td className={figureClass}>{sums.tasks}</td>
                <td className={figureClass}>{sums.versions}</td>
                <td className={figureClass}>{sums.published}</td>
                <td className={figureClass}>{sums.points}</td>
                <td className={`${cellClass} w-1/2`}>
                  <OpenTaskButton task={own[0]!} className="max-w-80" onEdit={onEdit} />
                </td>
              </tr>
            );
          })}
        </RoleTable>
      )}
    </div>
  );
}
