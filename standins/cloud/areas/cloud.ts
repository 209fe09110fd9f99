/*
 * Answers a few small actions by handing account and data to other modules, while list returns no
 * items and the public search ignores the account.
 */
import type { Area, Service } from '../contract.ts';
import { runMatrix } from '../matrix/matrix.ts';
import { replaceHistory } from '../phone/history.ts';
import { publicSearch } from '../publicSearch.ts';

export function cloudArea(service: Service): Area {
  return {
    list: () => ({ items: [] }),
    'sync-history': ({ account }, data) => replaceHistory(service, account, data),
    'public-search': (_request, data) => publicSearch(data),
    matrix: ({ account }, data) => runMatrix(service, account, data),
  };
}
