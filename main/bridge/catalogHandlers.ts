import { fetchNotices } from '../cloud/catalogs/notices.ts';
import type { SomeOperations } from './serve.ts';

/** What the cloud publishes for everybody. */
export const catalogHandlers = {
  getOrvaneNotices: fetchNotices,
} satisfies SomeOperations;
