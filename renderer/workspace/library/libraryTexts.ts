import type { LibraryState } from './libraryState.ts';
import type { LocalArtifacts } from './localArtifacts.ts';

type Local = ReturnType<LocalArtifacts['state']['get']>;

/** Why the table has no rows; the first that applies. Empty when nobody knows whether there are any. */
export function emptyText(state: LibraryState, local: Local): string {
  const { section, recentView, search, typeFilter, isLoading, snapshot } = state;
  const isLocal = section === '本地产物';
  if (isLocal ? local.isLoading : isLoading) return '正在加载…';
  if (isLocal ? local.error : !snapshot) return '';
  if (search || typeFilter !== '全部类型') return '未找到匹配的资料';
  if (isLocal) return local.folder ? '此处暂无可浏览的资料。' : '近期 Agent 任务暂无本地产物。';
  if (section === '我的资料') return '暂无云资料，上传文件后即可在其他设备上访问。';
  return recentView === '我的收藏'
    ? '点击文件旁的星标，收藏常用资料。'
    : '暂无最近访问的资料。打开本地文件或上传资料后会显示在这里。';
}
