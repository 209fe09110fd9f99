/*
 * Shows one knowledge lookup as a folded box: the summary carries the status, and opening it gives
 * the search words and the reference passages found.
 */
import type { KnowledgeLookupRecord } from '../../team/knowledge/knowledgeRequests.ts';
import { Disclosure } from '../../shell/ui/Disclosure.tsx';

export function KnowledgeLookup({ record }: { record: KnowledgeLookupRecord }) {
  // An empty `query` leaves its line out, while empty `refs` get a sentence of their own, so an
  // opened box is not blank.
  const { status, query, refs } = record;
  return (
    <div className="w-full min-w-0 rounded-lg border px-3">
      <Disclosure
        summary={<span className="min-w-0 truncate" title={status}>{`知识库 · ${status}`}</span>}
      >
        <div className="grid max-h-80 gap-2 overflow-y-auto pb-2.5 text-xs text-text-secondary">
          {query && <p className="wrap-anywhere">检索词为「{query}」</p>}
          {refs.length === 0 && <p>本次预检没有提供参考片段。</p>}
          {refs.map(({ title, source, text }, index) => (
            <section key={index} className="min-w-0">
              <p className="wrap-anywhere">
                <b className="text-text-primary">{title}</b> · {source}
              </p>
              <p className="mt-0.5 text-pretty wrap-anywhere whitespace-pre-wrap">{text}</p>
            </section>
          ))}
        </div>
      </Disclosure>
    </div>
  );
}
