/*
 * Ties the router's address to a position in one fixed list of tabs, in both directions.
 */
import { useLocation, useNavigate } from 'react-router';

/** The schedules screen shows the first two, the workflows screen the others. */
export const scheduleNavTabs = [
  { title: '定时任务', path: '/schedules' },
  { title: '运行记录', path: '/schedules?tab=history' },
  { title: '工作流市场', path: '/recipes' },
  { title: '我的工作流', path: '/recipes?tab=saved' },
] as const;

export function useScheduleNavTab(): { index: number; open: (index: number) => void } {
  const { pathname, search } = useLocation();
  const navigate = useNavigate();
  const tab = new URLSearchParams(search).get('tab');
  // Any path but /recipes counts as the schedules screen, and an unknown tab gives the first one
  // of its screen: /recipes?tab=x gives 2.
  const index = pathname === '/recipes' ? (tab === 'saved' ? 3 : 2) : tab === 'history' ? 1 : 0;
  return { index, open: (wanted) => void navigate(scheduleNavTabs[wanted]?.path ?? '/schedules') };
}
