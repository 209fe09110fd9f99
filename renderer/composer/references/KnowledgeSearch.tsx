/*
 * Sends a keyword to the desktop bridge and lists the passages that come back, numbered from 1,
 * with a button for quoting each one when the host takes quotations. What is drawn follows from
 * `hits` and `error` together: neither means the invitation to type, an empty list means nothing
 * was found, and an error stands alone. A search resets both before it asks, so the invitation
 * also stands while one is running.
 */
import { useState } from 'react';
import type { KnowledgeHit } from '../../../shared/account.ts';
import { coreErrorText, desktopBridge } from '../../agent/bridge.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { hitPlace, hitTitle, quoteKnowledgeHit } from './quotes.ts';

const LONGEST_KEYWORD = 500;
/**
 * Looked for inside the failure text rather than compared with it, because the bridge's error can
 * carry a technical prefix before the sentence.
 */
const signInTexts = ['请先登录 Orvane。', '请重新登录 Orvane。'];

interface KnowledgeSearchProps {
  /** Gets a passage as a quotation; without it one can only read. */
  onQuote?: ((text: string) => void) | undefined;
}

/** Looks something up in the public knowledge base. */
export function KnowledgeSearch({ onQuote }: KnowledgeSearchProps) {
  const [keyword, setKeyword] = useState('');
  const [isSearching, setSearching] = useState(false);
  // Undefined until a search has succeeded; an empty array is the answer that nothing matches.
  const [hits, setHits] = useState<readonly KnowledgeHit[]>();
  const [error, setError] = useState('');

  async function search(): Promise<void> {
    const wanted = keyword.trim();
    // The button is disabled under the same two conditions, but this check holds however the form
    // gets submitted.
    if (!wanted || isSearching) return;
    setHits(undefined);
    setError('');
    setSearching(true);
    try {
      // The trimmed text is sent: ' 表格 ' asks for '表格', while the field keeps what was typed.
      setHits(await desktopBridge.orvaneKnowledgeSearch(wanted));
    } catch (failure) {
      const text = coreErrorText(failure);
      // Just the known sign-in sentence is shown, without its prefix. Any other failure gets the
      // general text, so technical wording does not reach the user.
      setError(
        signInTexts.find((known) => text.includes(known)) ?? '知识中心暂时无法检索，请稍后重试。',
      );
    }
    // Reached after success and failure alike, since the catch does not rethrow; otherwise one
    // failure would block further searches.
    setSearching(false);
  }

  return (
    <>
      <Form className="flex gap-2" onSubmit={() => void search()}>
        <Input
          type="search"
          className="[&::-webkit-search-cancel-button]:grayscale"
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- it opens to be typed into
          autoFocus
          aria-label="检索关键词"
          placeholder="输入检索关键词"
          maxLength={LONGEST_KEYWORD}
          value={keyword}
          onChange={({ target }) => setKeyword(target.value)}
        />
        <Button type="submit" className="w-24" disabled={isSearching || !keyword.trim()}>
          {isSearching ? '检索中…' : '检索'}
        </Button>
      </Form>
      <ErrorLine text={error} />
      {!hits && !error && (
        <EmptyState
          icon={kindIcons.knowledge}
          title="输入关键词，相关片段会列在这里"
          className="my-auto"
        />
      )}
      {hits?.length === 0 && <output className="text-text-secondary">未找到相关资料。</output>}
      <ol aria-label="检索结果" className="-mr-3 min-h-0 flex-1 overflow-y-auto pr-3 empty:hidden">
        {hits?.map((hit, index) => (
          <li key={index} className="border-t py-3 first:border-t-0 first:pt-0">
            <div className="flex items-start gap-2">
              <div className="min-w-0 flex-1">
                <h3 className="font-semibold wrap-anywhere">{`[${index + 1}] ${hitTitle(hit)}`}</h3>
                <p className="text-xs wrap-anywhere text-text-tertiary">{hitPlace(hit)}</p>
              </div>
              {onQuote && (
                <Button variant="outline" size="xs" onClick={() => onQuote(quoteKnowledgeHit(hit))}>
                  引用到对话
                </Button>
              )}
            </div>
            <p className="mt-1 text-pretty wrap-anywhere whitespace-pre-wrap text-text-secondary">
              {hit.text}
            </p>
          </li>
        ))}
      </ol>
    </>
  );
}
