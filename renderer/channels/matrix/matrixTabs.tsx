import { Hammer } from 'lucide-react';
import type { ComponentType } from 'react';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { AccountsTab } from './accounts/AccountsTab.tsx';
import type { MatrixTabKey } from './matrixWorkspace.ts';
import { OverviewTab } from './OverviewTab.tsx';
import { PlansTab } from './plans/PlansTab.tsx';
import { ProductsTab } from './products/ProductsTab.tsx';

export interface MatrixTab {
  readonly key: MatrixTabKey;
  readonly title: string;
  readonly Screen: ComponentType;
}

function NotYet() {
  return (
    <EmptyState icon={Hammer} title="还没有做好">
      这个页面还不能使用。
    </EmptyState>
  );
}

/** In the order of the navigation, which leaves out "compose": the header's button leads there. */
export const matrixTabs: readonly MatrixTab[] = [
  { key: 'overview', title: '运营总览', Screen: OverviewTab },
  { key: 'accounts', title: '账号矩阵', Screen: AccountsTab },
  { key: 'products', title: '商品中心', Screen: ProductsTab },
  { key: 'assets', title: '素材库', Screen: NotYet },
  { key: 'compose', title: '新建发布', Screen: NotYet },
  { key: 'reviews', title: '发布审核', Screen: NotYet },
  { key: 'calendar', title: '发布日历', Screen: NotYet },
  { key: 'reports', title: '效果复盘', Screen: NotYet },
  { key: 'plans', title: '套餐与账单', Screen: PlansTab },
];
