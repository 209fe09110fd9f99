/*
 * Searches for music usable by one account and lets the user choose or remove a track. Typing
 * alone changes nothing: submitting the form copies the trimmed keyword into `search`, which
 * enables the query, and the next-page button extends that same object with the paging tokens. The
 * choice itself belongs to the parent.
 */
import { X } from 'lucide-react';
import { useState } from 'react';
import type { MatrixMusic } from '../../../../shared/matrix.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { Form } from '../../../shell/ui/Form.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import { useMatrixQuery } from '../matrixQueries.ts';
import { MatrixQueryStatus } from '../MatrixQueryStatus.tsx';

interface MusicPickerProps {
  /** Which music may be used depends on the account. */
  authId: string;
  /**
   * The whole track and not just its id, so it can still be shown when the results have moved to
   * another page.
   */
  chosen: MatrixMusic | undefined;
  /**
   * Called with undefined to remove the choice.
   */
  onChoose: (music: MatrixMusic | undefined) => void;
}

export function MusicPicker({ authId, chosen, onChoose }: MusicPickerProps) {
  // Kept apart from `search`, so editing the field while paging does not alter the keyword the
  // pages belong to.
  const [typed, setTyped] = useState('');
  /** What is looked for, and from where on; nothing until the user asks. */
  const [search, setSearch] = useState<object>();
  // An empty object is a valid search without a keyword; only undefined keeps the query idle. A
  // fresh submission replaces the object, dropping old tokens and starting from the first page.
  const query = useMatrixQuery('music', { authId, ...search }, search !== undefined);
  const { music = [], has_more, search_id, next_page_token } = query.data ?? {};
  const keyword = typed.trim();

  return (
    <div className="grid grid-cols-1 gap-2">
      <Form className="flex gap-2" onSubmit={() => setSearch(keyword ? { keyword } : {})}>
        <Input
          aria-label="搜索配乐"
          placeholder="搜索配乐"
          className="h-8 flex-1 text-sm"
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
        />
        <Button type="submit" size="sm" variant="outline">
          查找音乐
        </Button>
      </Form>
      <MatrixQueryStatus query={query} empty={query.data !== undefined && music.length === 0} />
      {music.length > 0 && (
        <div className="flex gap-2">
          <Select
            aria-label="选择音乐"
            className="h-8 flex-1 text-sm"
            placeholder="选择配乐"
            value={null}
            options={music.map(({ id, title, author }) => ({
              value: id,
              label: [title, author].filter(Boolean).join(' · '),
            }))}
            onValueChange={(id) => onChoose(music.find((track) => track.id === id))}
          />
          {has_more && (
            <Button
              size="sm"
              variant="outline"
              onClick={() => setSearch({ ...search, search_id, page_token: next_page_token })}
            >
              下一页
            </Button>
          )}
        </div>
      )}
      {chosen && (
        <Button
          size="xs"
          variant="secondary"
          className="max-w-full justify-self-start"
          aria-label={`移除配乐 ${chosen.title}`}
          onClick={() => onChoose(undefined)}
        >
          <span className="truncate">{chosen.title}</span>
          <X aria-hidden />
        </Button>
      )}
    </div>
  );
}
