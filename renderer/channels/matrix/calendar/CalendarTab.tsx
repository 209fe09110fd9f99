/*
 * Lists publishing tasks of one kind, videos or images, and lets those who may manage stop one.
 * The filters make up a paged query, whose page is sorted by time and drawn as TaskRows. While a
 * task on the page is still moving, a timer asks for the list again. A stop goes from the row
 * through a question and the workspace's perform, and then reloads the list through onStopped.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { MatrixAccount, MatrixPublishTask } from '../../../../shared/matrix.ts';
import { useSettled } from '../../../lib/useSettled.ts';
import { showConfirmDialog } from '../../../shell/dialogs/messageBox.ts';
import { Badge } from '../../../shell/ui/Badge.tsx';
import { Button } from '../../../shell/ui/Button.tsx';
import { ErrorLine } from '../../../shell/ui/ErrorLine.tsx';
import { FilterButton } from '../../../shell/ui/FilterButton.tsx';
import { SearchField } from '../../../shell/ui/SearchField.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import { MatrixAccountPicker } from '../accounts/MatrixAccountPicker.tsx';
import { MatrixPager } from '../MatrixPager.tsx';
import { useMatrixPagedQuery } from '../matrixQueries.ts';
import { MatrixQueryStatus } from '../MatrixQueryStatus.tsx';
import { formatMatrixUtcTime } from '../matrixRecords.ts';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';
import { canStop, isMoving, matrixTaskStatusLabels, toneOf } from './taskStatus.ts';

const REFRESH_MS = 30_000;

type TaskKind = 'videos' | 'images';

/** The channel's publishing tasks. */
export function CalendarTab() {
  const [kind, setKind] = useState<TaskKind>('videos');
  const [creators, setCreators] = useState<readonly MatrixAccount[]>([]);
  const [typedId, setTypedId] = useState('');
  const [status, setStatus] = useState('');
  // The field shows typedId as typed, while the query takes what useSettled returns for the
  // trimmed text.
  const taskId = useSettled(typedId.trim());
  const isVideo = kind === 'videos';
  // The picker works with a list, but only its first account goes into the query.
  const authId = creators[0]?.authId;

  // A task id typed for one kind is not carried over to the other. The status and the account
  // stay, and each counts again once its kind is shown.
  const choose = (chosen: TaskKind) => {
    setKind(chosen);
    setTypedId('');
  };
  // Videos can be asked for at once, images only when an account is chosen. An empty id or status
  // adds no field, because spreading '' gives nothing. Status '0' is a non-empty string, so it
  // would still be sent, as the number 0.
  const query = useMatrixPagedQuery(
    kind,
    {
      ...(taskId && { taskId }),
      ...(isVideo ? status && { status: Number(status) } : { authId }),
    },
    isVideo || authId !== undefined,
  );
  const { data } = query;
  // Lets the effect call the newest reload without depending on it. As a dependency, a reload that
  // differs between renders would start the 30 seconds over each time.
  const reload = useEffectEvent(query.reload);
  useEffect(() => {
    // One timer for each answer: new data runs the effect again, which sets the next timer or,
    // with no task moving, none. The cleanup drops a timer that belongs to older data or to a
    // closed tab. A hidden window is not reloaded.
    if (!data?.records.some(isMoving)) return;
    const timer = setTimeout(() => {
      if (!document.hidden) reload();
    }, REFRESH_MS);
    return () => clearTimeout(timer);
  }, [data]);

  const page = data ?? query.former;
  // With || an empty schedule falls back to the creation time too, which ?? would not do.
  const timeOf = (task: MatrixPublishTask) => task.scheduledReleaseTime || task.createTime;
  // Puts the earliest first, within this page only. toSorted makes a copy, so the query's records
  // keep their order. The times are compared as strings, which matches the order in time only
  // while they share one format.
  const tasks = page?.records.toSorted((one, other) => (timeOf(one) < timeOf(other) ? -1 : 1));

  return (
    <div className="grid grid-cols-1 gap-3 text-sm">
      <div className="flex flex-wrap items-center gap-2">
        <div className="flex gap-1">
          <FilterButton isPressed={isVideo} onClick={() => choose('videos')}>
            视频
          </FilterButton>
          <FilterButton isPressed={!isVideo} onClick={() => choose('images')}>
            图文
          </FilterButton>
        </div>
        <SearchField
          placeholder="按任务 ID 查询"
          className="w-auto min-w-36 flex-1"
          value={typedId}
          onChange={setTypedId}
        />
        {isVideo && (
          <Select
            aria-label="筛选任务"
            className="h-8 flex-1 basis-28 text-sm"
            value={status}
            options={[
              { value: '', label: '全部状态' },
              ...[...matrixTaskStatusLabels].map(([code, label]) => ({
                value: String(code),
                label,
              })),
            ]}
            onValueChange={setStatus}
          />
        )}
      </div>
      {!isVideo && <MatrixAccountPicker values={creators} onPick={setCreators} />}
      <p className="text-xs text-pretty text-text-tertiary">
        按本页排期排序，未排期的任务以创建时间显示。使用本机时区。
      </p>
      <div>
        <ul className="divide-y border-t">
          {tasks?.map((task) => (
            <TaskRow
              key={task.taskId}
              task={task}
              time={timeOf(task)}
              kind={kind}
              onStopped={query.reload}
            />
          ))}
        </ul>
        <MatrixQueryStatus
          query={query}
          empty={(!isVideo && !authId) || tasks?.length === 0}
          text={isVideo || authId ? '暂无任务' : '请先选择达人账号'}
        />
        <MatrixPager query={query} />
      </div>
    </div>
  );
}

interface TaskRowProps {
  task: MatrixPublishTask;
  time: string;
  kind: TaskKind;
  onStopped: () => void;
}

function TaskRow({ task, time, kind, onStopped }: TaskRowProps) {
  const { info, provider, perform, busy } = useMatrixWorkspace();
  const { taskId, status, errorMessage } = task;
  const title = task.videoTitle || task.postTitle;

  // The question names the task by its number even when it has no title. The reload follows once
  // perform has resolved, whatever it answered, so the row shows the state the channel now
  // reports.
  async function stop(): Promise<void> {
    const isConfirmed = await showConfirmDialog({
      title: '终止任务？',
      message: title ? `${title}（任务 #${taskId}）` : `任务 #${taskId}`,
      confirmLabel: '终止任务',
      tone: 'warning',
    });
    if (!isConfirmed) return;
    const operation = kind === 'videos' ? 'video_stop' : 'image_stop';
    await perform(() => provider(operation, { taskIds: [taskId] }), '终止请求已提交');
    onStopped();
  }

  return (
    <li className="py-2" aria-label={title}>
      <div className="flex items-center justify-between gap-2">
        <time className="text-text-secondary tabular-nums">{formatMatrixUtcTime(time)}</time>
        <Badge tone={toneOf(task)}>{matrixTaskStatusLabels.get(status) ?? status}</Badge>
      </div>
      <p className="truncate" title={title}>
        {title}
      </p>
      <div className="flex min-h-6 items-center gap-2 text-xs text-text-tertiary">
        <span className="min-w-0 flex-1 truncate tabular-nums select-text">
          #{taskId} · {task.username || task.authId}
        </span>
        {info.canManage && canStop(task) && (
          <Button size="xs" variant="outline" disabled={busy} onClick={() => void stop()}>
            终止任务
          </Button>
        )}
      </div>
      {errorMessage && (
        <div className="text-xs">
          <ErrorLine text={errorMessage} />
        </div>
      )}
    </li>
  );
}
