import { isCatalogId, validateAppCatalog } from '../../../shared/appCatalog.ts';
import type { AppCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import { fetchPublished, readPublished } from './published.ts';

const TIMEOUT_MS = 10_000;

/** All apps, or one with its whole instructions. */
export async function fetchAppCatalog(id?: unknown): Promise<AppCatalogEntry[]> {
  if (id !== undefined && !isCatalogId(id)) throw new Error('应用编号无效');
  const query = new URLSearchParams({ format: '3', ...(id && { id }) });
  const reply = await fetchPublished(`/orvane/apps/catalog.json?${query}`, TIMEOUT_MS);
  return validateAppCatalog(await readPublished(reply, '应用目录暂不可用'));
}
