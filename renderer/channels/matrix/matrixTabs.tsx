/*
 * Ties each tab key of the matrix workspace to its title and the component that draws it, in one
 * ordered list.
 */
import type { ComponentType } from 'react';
import { AccountsTab } from './accounts/AccountsTab.tsx';
import { AssetsTab, ReportsTab } from './assets/AssetsTab.tsx';
import { CalendarTab } from './calendar/CalendarTab.tsx';
import type { MatrixTabKey } from './matrixWorkspace.ts';
import { OverviewTab } from './OverviewTab.tsx';
import { PlansTab } from './plans/PlansTab.tsx';
import { ProductsTab } from './products/ProductsTab.tsx';
import { ComposeTab } from './publish/ComposeTab.tsx';
import { ReviewsTab } from './reviews/ReviewsTab.tsx';

/**
 * The list is a plain array, so the compiler does not ask for an entry when `MatrixTabKey` gains a
 * key.
 */
export interface MatrixTab {
  readonly key: MatrixTabKey;
  readonly title: string;
  /**
   * Gets no props. `PlansTab`, for one, reads its data through `useMatrixWorkspace`, so it must be
   * rendered inside that context.
   */
  readonly Screen: ComponentType;
}

/** The tabs as the navigation shows them. It leaves out "compose", which has a button. */
export const matrixTabs: readonly MatrixTab[] = [
  { key: 'overview', title: '运营总览', Screen: OverviewTab },
  { key: 'accounts', title: '账号矩阵', Screen: AccountsTab },
  { key: 'products', title: '商品中心', Screen: ProductsTab },
  { key: 'assets', title: '素材库', Screen: AssetsTab },
  { key: 'compose', title: '新建发布', Screen: ComposeTab },
  { key: 'reviews', title: '发布审核', Screen: ReviewsTab },
  { key: 'calendar', title: '发布日历', Screen: CalendarTab },
  { key: 'reports', title: '效果复盘', Screen: ReportsTab },
  { key: 'plans', title: '套餐与账单', Screen: PlansTab },
];
