/*
 * Connects the signed-in account to Sorvel and reads its status, details and projects. Handlers
 * that wait note the account revision first where a switch midway matters, then either assert it
 * afterwards or hand down a check that the connector can ask while it works.
 */
import { accountRevision, assertAccountRevision } from '../cloud/accountSwitch.ts';
import { currentOwnerId } from '../cloud/owner.ts';
import {
  connectSorvel,
  disconnectSorvel,
  getSorvelInfo,
  restoreSorvelBinding,
} from '../connectors/sorvel/connection.ts';
import { listSorvelProjects } from '../connectors/sorvel/projects.ts';
import type { ChatCaller, SomeOperations } from './serve.ts';

/** True until another account signs in or the window that asks is gone. */
function activeFor({ window }: ChatCaller, revision: number): () => boolean {
  return () => revision === accountRevision() && !window.isDestroyed();
}

async function requireOwner(refusal: string): Promise<string> {
  const owner = await currentOwnerId();
  if (!owner) throw new Error(refusal);
  return owner;
}

export const sorvelHandlers = {
  sorvelStatus: async () => {
    const owner = await currentOwnerId();
    // Without a signed-in owner this is false, and no binding is restored.
    return owner !== undefined && restoreSorvelBinding(owner);
  },
  sorvelInfo: async () => {
    const revision = accountRevision();
    const info = await getSorvelInfo(await requireOwner('请先登录 Orvane。'));
    assertAccountRevision(revision);
    return info;
  },
  sorvelConnect: async (caller, apiKey, site) => {
    // Built before `requireOwner` waits: a revision read after it could already belong to the next
    // account.
    const isActive = activeFor(caller, accountRevision());
    return connectSorvel(apiKey, await requireOwner('请先登录 Orvane'), site, isActive);
  },
  sorvelDisconnect: disconnectSorvel,
  sorvelProjects: async (caller, query) => {
    const revision = accountRevision();
    const owner = await requireOwner('请先登录 Orvane。');
    const page = await listSorvelProjects(owner, query, activeFor(caller, revision));
    // Projects fetched for the earlier account must not reach a page that now shows another, so a
    // changed revision fails the request.
    assertAccountRevision(revision);
    return page;
  },
} satisfies SomeOperations;
