/*
 * Puts questions to the provider of the matrix workspace and holds the latest answer in component
 * state. `useMatrixQuery` stores an answer together with the key it was asked under, and derives
 * `data`, `former`, `error` and `loading` on each render by comparing keys. `useMatrixPagedQuery`
 * builds on it, adding a page number that belongs to one list of parameters. Both need the
 * workspace context above them.
 */
import { useEffect, useState } from 'react';
import type { MatrixPage } from '../../../shared/matrix.ts';
import { matrixErrorText, type ProviderAnswers, type ProviderOperation } from './matrixRequest.ts';
import { useMatrixWorkspace } from './matrixWorkspace.ts';

export interface MatrixQueryState<Answer = unknown> {
  readonly data: Answer | undefined;
  /** The answer that the same question had before, while it is asked again. */
  readonly former: Answer | undefined;
  readonly error: string | undefined;
  readonly loading: boolean;
  readonly reload: () => void;
}

/**
 * One settled request. `question` names operation and parameters; `key` adds epoch, reload count
 * and `enabled`, so the same question has a new key each time it is asked again.
 */
interface Stored<Answer> {
  readonly key: string;
  readonly question: string;
  readonly data?: Answer;
  readonly error?: string;
}

/** Asks again when the parameters change, when the summary was loaded, and on `reload`. */
export function useMatrixQuery<Operation extends ProviderOperation>(
  operation: Operation,
  params: object,
  enabled = true,
): MatrixQueryState<ProviderAnswers[Operation]> {
  type Answer = ProviderAnswers[Operation];
  const { provider, epoch } = useMatrixWorkspace();
  const [reloads, setReloads] = useState(0);
  const [stored, setStored] = useState<Stored<Answer>>();
  // Text compares by content, so a caller may pass a new but equal object on every render without
  // starting another request.
  const paramsText = JSON.stringify(params);
  const question = JSON.stringify([operation, paramsText]);
  const key = JSON.stringify([question, epoch, reloads, enabled]);

  useEffect(() => {
    if (!enabled) return;
    let isWanted = true;
    provider(operation, JSON.parse(paramsText)).then(
      (data) => isWanted && setStored({ key, question, data }),
      (error: unknown) => isWanted && setStored({ key, question, error: matrixErrorText(error) }),
    );
    // An answer that arrives after the key has changed or the component has gone is dropped, so a
    // slow old request cannot overwrite a newer one.
    return () => {
      isWanted = false;
    };
  }, [provider, operation, paramsText, question, key, enabled]);

  // Comparing during render hides an outdated answer at once, before the effect has run.
  const isCurrent = enabled && stored?.key === key;
  const isSameQuestion = enabled && stored?.question === question;
  return {
    data: isCurrent ? stored.data : undefined,
    former: isSameQuestion && !isCurrent ? stored.data : undefined,
    error: isCurrent ? stored.error : undefined,
    loading: enabled && !isCurrent,
    reload: () => setReloads((count) => count + 1),
  };
}

type PagedOperation = {
  [Operation in ProviderOperation]: ProviderAnswers[Operation] extends MatrixPage<unknown>
    ? Operation
    : never;
}[ProviderOperation];

export interface MatrixPagedQueryState<
  Answer = MatrixPage<unknown>,
> extends MatrixQueryState<Answer> {
  /** Counts from 1. */
  readonly page: number;
  readonly turn: (page: number) => void;
}

/** With other parameters it begins on the first page again. */
export function useMatrixPagedQuery<Operation extends PagedOperation>(
  operation: Operation,
  params: object = {},
  enabled = true,
  pageSize = 20,
): MatrixPagedQueryState<ProviderAnswers[Operation]> {
  const list = JSON.stringify([operation, params]);
  const [turned, setTurned] = useState({ list, page: 1 });
  // A page turned to for other parameters is ignored, so no effect has to reset it.
  const page = turned.list === list ? turned.page : 1;
  const query = useMatrixQuery(operation, { ...params, pageNum: page, pageSize }, enabled);
  // Whoever has just deleted or moved all of the last page is not shown an empty list.
  const lastPage = Math.max(1, query.data?.pages ?? page);
  // With page 3 open and an answer of 2 pages, this moves to page 2; 0 pages give page 1. While
  // loading, `lastPage` equals `page` and nothing moves.
  if (page > lastPage) setTurned({ list, page: lastPage });
  return { ...query, page, turn: (next) => setTurned({ list, page: next }) };
}
