/*
 * Searches the text of a project's documents and lists the hits, each with a button that copies it
 * as a quotation. The hits belong to the parent: this panel reports them through onHits and
 * renders what comes back as a prop. Searching runs from the form and copying through the screen's
 * exclusive task, and both buttons are disabled while the screen is locked.
 */
import { Copy } from 'lucide-react';
import {
  type EnterpriseSearchHit,
  readEnterpriseSearchHits,
} from '../../../../shared/enterprise.ts';
import { useStore } from '../../../lib/store.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { KnowledgeForm } from '../KnowledgeForm.tsx';
import { isLocked, type KnowledgeScreen } from '../knowledgeScreen.ts';
import { citationOf, describePlace } from './projectFiles.ts';

interface SearchPanelProps {
  screen: KnowledgeScreen;
  projectId: string;
  /** Nothing until something was searched for. */
  hits: readonly EnterpriseSearchHit[] | undefined;
  /**
   * Called with undefined as a search begins and with the hits once they have arrived.
   */
  onHits: (hits: readonly EnterpriseSearchHit[] | undefined) => void;
}

/** Searches the texts of a project; what is found can be quoted. */
export function SearchPanel({ screen, projectId, hits, onHits }: SearchPanelProps) {
  const locked = useStore(screen.state, isLocked);

  // Clears the old hits before anything can fail, so hits of an earlier query do not stand under a
  // new one. The caller passes the query trimmed: blanks satisfy the input's `required` but are
  // refused here.
  async function search(query: string): Promise<void> {
    onHits(undefined);
    if (!query) throw new Error('请输入检索关键词。');
    // If the request fails, onHits is not called a second time. The hits stay undefined, and the
    // panel does not claim that nothing was found.
    onHits(readEnterpriseSearchHits(await screen.request('search', { projectId, query })));
  }

  // A refused clipboard write ends the task before the status is set, and runExclusive shows the
  // error instead. Since runExclusive handles that failure itself, the button need not wait for
  // the promise.
  const copy = (hit: EnterpriseSearchHit) =>
    screen.runExclusive(async () => {
      await navigator.clipboard.writeText(citationOf(hit));
      screen.setStatus('引用和原文片段已复制。');
    });

  return (
    <section aria-label="检索正文" className="grid gap-3 rounded-lg border p-4">
      <KnowledgeForm
        screen={screen}
        className="flex gap-2"
        onSubmit={(read) => search(read('query').trim())}
      >
        <Input
          type="search"
          name="query"
          required
          maxLength={500}
          aria-label="检索项目资料"
          placeholder="输入关键词"
          className="h-8 text-sm [&::-webkit-search-cancel-button]:grayscale"
        />
        <Button type="submit" size="sm" disabled={locked}>
          检索
        </Button>
      </KnowledgeForm>
      {hits?.length === 0 && <output className="text-text-secondary">未找到相关资料。</output>}
      {hits && hits.length > 0 && (
        <ul aria-label="检索结果" className="grid gap-3">
          {hits.map((hit, index) => (
            <li key={index} className="border-t pt-3">
              <div className="flex items-start gap-2">
                <div className="min-w-0 flex-1">
                  <h3 className="font-semibold wrap-anywhere">{hit.title}</h3>
                  <p className="text-xs wrap-anywhere text-text-tertiary">{describePlace(hit)}</p>
                </div>
                <Button
                  variant="outline"
                  size="xs"
                  disabled={locked}
                  onClick={() => void copy(hit)}
                >
                  <Copy aria-hidden />
                  复制引用
                </Button>
              </div>
              <p className="mt-1 text-pretty wrap-anywhere whitespace-pre-wrap text-text-secondary">
                {hit.text}
              </p>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
