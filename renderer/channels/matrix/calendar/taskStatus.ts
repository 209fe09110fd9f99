/** The keys are values of `status`; any other code is shown as it is. */
export const matrixTaskStatusLabels = new Map([
  [100, '已提交'],
  [200, '等待预检'],
  [250, '预检中'],
  [300, '等待发布'],
  [350, '发布中'],
  [500, '发布完成'],
  [800, '失败或终止'],
]);

const PUBLISHING = 350;
const PUBLISHED = 500;

interface Task {
  readonly status: number;
}

export const isMoving = ({ status }: Task): boolean => status < PUBLISHED;
export const canStop = ({ status }: Task): boolean => status < PUBLISHING;

export function toneOf({ status }: Task): 'info' | 'success' | 'danger' {
  if (status < PUBLISHED) return 'info';
  return status === PUBLISHED ? 'success' : 'danger';
}
