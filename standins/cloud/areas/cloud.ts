import type { Area, Service } from '../contract.ts';
import { runMatrix } from '../matrix/matrix.ts';
import { publicSearch } from '../publicSearch.ts';

export function cloudArea(service: Service): Area {
  return {
    list: () => ({ items: [] }),
    'public-search': (_request, data) => publicSearch(data),
    matrix: ({ account }, data) => runMatrix(service, account, data),
  };
}
