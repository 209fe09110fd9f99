/*
 * Lists the products of one creator account, page by page, with an optional title search and a
 * button that asks the provider to synchronise them. The picked account supplies the `authId` on
 * which both the query and the synchronisation depend; without it the tab shows only a hint. An
 * accepted synchronisation reloads the list at once, though the message tells the user to refresh
 * later.
 */
import { Copy, ImageIcon } from 'lucide-react';
import { useState } from 'react';
import type { MatrixAccount, MatrixProduct } from '../../../../shared/matrix.ts';
import { useSettled } from '../../../lib/useSettled.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { IconButton } from '../../../shell/ui/IconButton.tsx';
import { SearchField } from '../../../shell/ui/SearchField.tsx';
import { copyAction } from '../copyAction.ts';
import { MatrixAccountPicker } from '../accounts/MatrixAccountPicker.tsx';
import { MatrixPager } from '../MatrixPager.tsx';
import { useMatrixPagedQuery } from '../matrixQueries.ts';
import { MatrixQueryStatus } from '../MatrixQueryStatus.tsx';
import { secureUrl } from '../matrixRecords.ts';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';

/** `syncStatus` of an accepted synchronisation. */
const ACCEPTED: readonly (number | undefined)[] = [2, 3];

/**
 * Numbers are grouped, so 1234567 becomes "1,234,567", while strings pass through unchanged. Only
 * a missing value gives the dash; 0 is shown as "0".
 */
const figure = (value?: string | number) => value?.toLocaleString('zh-CN') ?? '—';

export function ProductsTab() {
  const { info, provider, perform, busy } = useMatrixWorkspace();
  // The picker works with lists, but this tab uses only the first entry.
  const [creators, setCreators] = useState<readonly MatrixAccount[]>([]);
  const [search, setSearch] = useState('');
  // The query takes this settled text and not `search`, which follows the input directly. Trimming
  // first means that added spaces do not change the title asked for.
  const title = useSettled(search.trim());
  const authId = creators[0]?.authId;
  // A blank title is left out of the filter altogether, and the last argument holds the query back
  // until an account is picked.
  const products = useMatrixPagedQuery(
    'products',
    { authId, ...(title && { title }) },
    authId !== undefined,
  );
  // While there is no current data the former page stays in view, so the rows do not vanish
  // between two queries.
  const page = products.data ?? products.former;

  const synchronise = () =>
    perform(async () => {
      // One account is asked for, so only the first entry of the answer matters. A missing answer
      // becomes an empty list, which leaves `first` undefined.
      const [first] = (await provider('products_sync', { authIds: [authId] })) ?? [];
      // An undefined status is not in the list either, so an empty answer is treated as a refusal:
      // the throw skips the reload and reaches `perform` as a failure.
      if (!ACCEPTED.includes(first?.syncStatus)) {
        throw new Error('无法同步，请检查达人授权和可用配额。');
      }
      products.reload();
    }, '已提交同步，请稍后刷新。');

  return (
    <div className="grid gap-3 text-sm">
      <MatrixAccountPicker values={creators} onPick={setCreators} />
      <div className="flex flex-wrap gap-2">
        <SearchField
          placeholder="搜索商品"
          className="w-auto min-w-32 flex-1"
          value={search}
          onChange={setSearch}
        />
        {info.canManage && (
          <Button
            size="sm"
            variant="outline"
            disabled={busy || !authId}
            onClick={() => void synchronise()}
          >
            同步选中达人的商品
          </Button>
        )}
      </div>
      {authId ? (
        <div>
          <ul className="divide-y border-t">
            {page?.records.map((product) => (
              <ProductRow key={product.productId} product={product} />
            ))}
          </ul>
          <MatrixQueryStatus query={products} empty={page?.records.length === 0} />
          <MatrixPager query={products} />
        </div>
      ) : (
        <p className="py-4 text-center text-pretty text-text-tertiary">
          请先选择达人账号，再查看和同步商品。
        </p>
      )}
    </div>
  );
}

function ProductRow({ product }: { product: MatrixProduct }) {
  const { perform, busy } = useMatrixWorkspace();
  const { productId, productTitle, productImage, productRegion, productPrice, currency } = product;
  // Only the first image is used; when it yields no URL, the row shows an icon in a box of the
  // same size, which keeps the titles aligned.
  const picture = secureUrl(productImage?.[0]?.url);
  return (
    <li className="flex gap-2.5 py-2.5">
      <span className="grid size-[46px] shrink-0 place-items-center overflow-hidden rounded-md bg-background-secondary text-text-tertiary">
        {picture ? (
          <img
            src={picture}
            alt=""
            width={46}
            height={46}
            referrerPolicy="no-referrer"
            className="size-full object-cover"
          />
        ) : (
          <ImageIcon aria-hidden className="size-5" strokeWidth={1.5} />
        )}
      </span>
      <div className="min-w-0 flex-1">
        <p className="truncate" title={productTitle}>
          {productTitle}
        </p>
        <div className="flex items-center gap-1 text-xs text-text-tertiary">
          <span className="min-w-0 truncate tabular-nums select-text">
            {productRegion} · ID {productId}
          </span>
          <IconButton
            label="复制商品 ID"
            size="sm"
            disabled={busy}
            onClick={() => void perform(copyAction(productId), '已复制商品 ID')}
          >
            <Copy aria-hidden />
          </IconButton>
        </div>
        <p className="text-xs text-text-secondary tabular-nums">
          {productPrice && `${productPrice} ${currency ?? ''}`} · 销量 {figure(product.saleNum)} ·
          成交 {figure(product.saleAmount)}
        </p>
      </div>
    </li>
  );
}
