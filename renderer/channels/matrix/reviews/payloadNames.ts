/*
 * Finds the accounts, products and videos behind the ids in a request's entries, so that names can
 * be shown beside them. The hook starts three searches side by side, and each puts its own map
 * into the shared state when it is done; a failed one is logged and leaves the others alone. Each
 * search has a cap on its requests, so an id may stay without a match and is then missing from its
 * map.
 */
import { useEffect, useState } from 'react';
import type { MatrixAccount, MatrixAsset, MatrixProduct } from '../../../../shared/matrix.ts';
import { accountTypes } from '../accounts/accountTypes.ts';
import { type MatrixWorkspace, useMatrixWorkspace } from '../matrixWorkspace.ts';
import type { PayloadEntry } from './payloadEntries.ts';

type Provider = MatrixWorkspace['provider'];

/** What the ids of a request stand for, by id. The request itself proves nothing about them. */
export interface PayloadNames {
  readonly accounts: ReadonlyMap<string, MatrixAccount>;
  readonly products: ReadonlyMap<string, MatrixProduct>;
  readonly videos: ReadonlyMap<string, MatrixAsset>;
}

const PAGE_SIZE = 100;
/** A request may name anything, also what is nowhere to be found. */
const MOST_PAGES = 10;
const MOST_PRODUCTS = 20;

async function findAccounts(provider: Provider, entries: readonly PayloadEntry[]) {
  const found = new Map<string, MatrixAccount>();
  for (const type of [1, 2] as const) {
    // Traffic accounts are sought under type 2 and the rest under type 1. An empty array makes
    // flatMap drop the entry.
    const wanted = new Set(
      entries.flatMap(({ isTraffic, account }) =>
        account && isTraffic === (type === 2) ? account : [],
      ),
    );
    // Found ids leave the set, so the search ends with the last one. A type nobody asks for costs
    // no request.
    for (let pageNum = 1; wanted.size > 0 && pageNum <= MOST_PAGES; pageNum += 1) {
      const { operation } = accountTypes[type];
      const { records, pages } = await provider(operation, { pageNum, pageSize: PAGE_SIZE });
      for (const account of records)
        if (wanted.delete(account.authId)) found.set(account.authId, account);
      if (pageNum >= pages) break;
    }
  }
  return found;
}

async function findProducts(provider: Provider, entries: readonly PayloadEntry[]) {
  // A product named by several entries is asked for once, with the account of the last of them.
  const owners = new Map(
    entries.flatMap(({ account, productIds }) => productIds.map((id) => [id, account] as const)),
  );
  const found = new Map<string, MatrixProduct>();
  for (const [productId, authId] of [...owners].slice(0, MOST_PRODUCTS)) {
    const asked = { authId, productId, pageNum: 1, pageSize: 1 };
    const [product] = (await provider('products', asked)).records;
    // A record with another id is not accepted as the answer.
    if (product?.productId === productId) found.set(productId, product);
  }
  return found;
}

/** The channel lists uploads folder by folder only. */
async function findVideos(provider: Provider, entries: readonly PayloadEntry[]) {
  const wanted = new Set(entries.flatMap(({ videoId }) => videoId || []));
  const found = new Map<string, MatrixAsset>();
  const folders = ['0'];
  // Counts pages across all folders, so a large folder tree cannot exceed the limit either.
  let pages = 0;
  // The loop also visits the folders that are pushed while it runs, which walks the tree without
  // recursion.
  for (const folderId of folders) {
    for (let pageNum = 1, isLast = false; !isLast && wanted.size > 0; pageNum += 1) {
      if ((pages += 1) > MOST_PAGES) return found;
      const place = { assetType: 1, sourceType: 2, folderId };
      const page = await provider('assets', { ...place, pageNum, pageSize: PAGE_SIZE });
      for (const asset of page.records) {
        if (asset.type === 1 && asset.folderId) folders.push(asset.folderId);
        else if (asset.fileId && wanted.delete(asset.fileId)) found.set(asset.fileId, asset);
      }
      isLast = pageNum >= page.pages;
    }
  }
  return found;
}

const unknown: PayloadNames = { accounts: new Map(), products: new Map(), videos: new Map() };

/** Each kind appears as soon as it is known. */
export function usePayloadNames(entries: readonly PayloadEntry[]): PayloadNames {
  const { provider } = useMatrixWorkspace();
  const [names, setNames] = useState(unknown);
  // The text stays equal while the content does, so the effect does not run again for each new
  // array.
  const asked = JSON.stringify(entries);
  useEffect(() => {
    // Cleared on cleanup, so late results of an earlier request are dropped.
    let isWanted = true;
    const given: PayloadEntry[] = JSON.parse(asked);
    const add = (search: Promise<Partial<PayloadNames>>) =>
      search.then(
        (part) => isWanted && setNames((known) => ({ ...known, ...part })),
        (error: unknown) => console.error('Failed to look up what a request names:', error),
      );
    void add(findAccounts(provider, given).then((accounts) => ({ accounts })));
    void add(findProducts(provider, given).then((products) => ({ products })));
    void add(findVideos(provider, given).then((videos) => ({ videos })));
    return () => {
      isWanted = false;
    };
  }, [provider, asked]);
  return names;
}
