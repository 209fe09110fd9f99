/*
 * Lists one page of the connected owner's projects. A query is checked first, then the connection,
 * then the rate limit, so a call that fails early uses up none of the twelve queries. The times of
 * past queries and the running flag are shared by the whole module, and the times are emptied when
 * a connection closes.
 */
import type { SorvelProjectPage } from '../../../shared/account.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import {
  currentSorvelConnection,
  onSorvelClosed,
  restoreSorvelBinding,
  type SorvelConnection,
} from './connection.ts';
import { PROJECTS_PER_PAGE, readProjectEntries } from './projectEntries.ts';
import { hasUnseen } from './texts.ts';

const HIGHEST_PAGE = 100;
const LONGEST_KEYWORD = 80;
const QUERIES_PER_MINUTE = 12;
const MINUTE_MS = 60_000;

let queriedAt: number[] = [];
let isQuerying = false;
onSorvelClosed(() => (queriedAt = []));

function readQuery(query: unknown): { page: number; keyword: string } {
  // Anything but an object becomes page 0, which the check below refuses.
  const { page = 1, keyword = '' } = isObject(query) ? query : { page: 0 };
  const isSound =
    Number.isSafeInteger(page) &&
    Number(page) >= 1 &&
    Number(page) <= HIGHEST_PAGE &&
    typeof keyword === 'string' &&
    keyword.length <= LONGEST_KEYWORD &&
    !hasUnseen(keyword);
  if (!isSound) throw new Error('Sorvel项目查询参数无效。');
  return { page: Number(page), keyword: keyword.trim() };
}

function noteQuery(): void {
  const now = Date.now();
  queriedAt = queriedAt.filter((at) => now - at < MINUTE_MS);
  // A query during another one gets the same refusal as a thirteenth within a minute, and neither
  // is noted.
  if (isQuerying || queriedAt.length >= QUERIES_PER_MINUTE) {
    throw new Error('Sorvel项目查询过于频繁，请稍后重试。');
  }
  queriedAt.push(now);
}

/** How many there are on all pages, if the service tells. */
function readTotal(answer: unknown): number | undefined {
  if (!isObject(answer)) return undefined;
  const { total, pagination } = answer;
  const told = total ?? (isObject(pagination) ? pagination['total'] : undefined);
  // A blank string is left as it is and fails the integer check below; Number would turn it into a
  // total of 0.
  const count = typeof told === 'string' && told.trim() ? Number(told) : told;
  return Number.isSafeInteger(count) && Number(count) >= 0 ? Number(count) : undefined;
}

/**
 * Gives a list of one or none, so that flatMap drops entries whose id is not plain digits without
 * a leading zero.
 */
function readProject({ drama_id, id, title }: JsonObject): SorvelProjectPage['projects'] {
  const project = String(drama_id ?? id);
  if (!/^[1-9]\d{0,30}$/.test(project)) return [];
  return [{ id: project, title: typeof title === 'string' ? title : '' }];
}

async function fetchPage(
  { mcp }: SorvelConnection,
  { page, keyword }: ReturnType<typeof readQuery>,
): Promise<SorvelProjectPage> {
  const params = { page, page_size: PROJECTS_PER_PAGE, ...(keyword && { keyword }) };
  const answer = await mcp.query('sorvel_projects', { params });
  const entries = readProjectEntries(answer);
  // Without a told total, a full page hints at one more. Page 2 with 25 entries gives 75, so there
  // is a next page; with 3 entries it gives 50, so there is none.
  const total =
    readTotal(answer) ??
    (page + (entries.length === PROJECTS_PER_PAGE ? 1 : 0)) * PROJECTS_PER_PAGE;
  return {
    projects: entries.flatMap(readProject),
    page,
    hasNext: page < HIGHEST_PAGE && page * PROJECTS_PER_PAGE < total,
  };
}

export async function listSorvelProjects(
  owner: string,
  query: unknown,
  isActive: () => boolean = () => true,
): Promise<SorvelProjectPage> {
  const asked = readQuery(query);
  const isConnected = await restoreSorvelBinding(owner);
  const connection = currentSorvelConnection();
  if (!isConnected || connection?.binding.owner !== owner || !isActive()) {
    throw new Error('请先为当前 Orvane 账号连接Sorvel。');
  }
  // Stays outside the try: a refusal inside it would run the finally block and clear the flag of
  // the query still running.
  noteQuery();
  isQuerying = true;
  try {
    const page = await fetchPage(connection, asked);
    // The connection may have been replaced during the request, and projects of the old one must
    // not pass for those of the new one.
    if (currentSorvelConnection() === connection && isActive()) return page;
    throw new Error('Sorvel连接已变化，请重新查询。');
  } finally {
    isQuerying = false;
  }
}
