/*
 * Lists the stored categories beside a name field and a text field, all fed by the memoryEditor
 * store, so no typed text is held here. Opening another category or a blank one goes through
 * leaveMemory, which asks first if there are unsaved changes. Typing is written straight into the
 * store, where saving and deleting pick it up and then reload the list.
 */
import { Plus } from 'lucide-react';
import { useRef } from 'react';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Input, Textarea } from '../../shell/ui/Input.tsx';
import {
  blankEntry,
  deleteMemory,
  editMemory,
  leaveMemory,
  openMemory,
  memoryEditor,
  saveMemory,
} from './memoryEditor.ts';

/** The categories of the shown place, and beside them the one that is being edited. */
export function MemoryCategories() {
  // While entries is null neither list items nor the note about having no memories appear; that
  // note needs a list that was read and is empty.
  const { entries, category, content, isLoading, isSaving } = useStore(memoryEditor);
  const nameField = useRef<HTMLInputElement>(null);
  // Fields and list are locked during a save as well, because a successful save puts the merged
  // text into the editor and would overwrite anything typed meanwhile.
  const isBusy = isLoading || isSaving;

  // Runs as the callback of leaveMemory, so it is not reached when the user decides to keep the
  // typed text.
  function startCategory() {
    openMemory(blankEntry);
    // If the user was asked first, the question gives the keyboard back to its button.
    requestAnimationFrame(() => nameField.current?.focus());
  }

  async function deleteCategory() {
    // This also resolves when the user declines or the deletion fails. The store is therefore read
    // afresh afterwards: only an emptied category shows that the entry has gone, while the
    // category of this render is still the old one.
    await deleteMemory();
    // The pressed button has gone with the category.
    if (!memoryEditor.get().category) requestAnimationFrame(() => nameField.current?.focus());
  }

  // The highlight and the delete button compare stored names with the name as typed. Changing the
  // name field therefore removes both until it matches a stored category again, and a new category
  // cannot be deleted before it is saved. The save button needs a name that is not blank; during a
  // save it still takes clicks, which saveMemory ignores.
  return (
    <>
      <div className="flex w-44 shrink-0 flex-col gap-2">
        <Button variant="outline" disabled={isBusy} onClick={() => void leaveMemory(startCategory)}>
          <Plus aria-hidden />
          新建分类
        </Button>
        <ul aria-label="记忆分类" aria-busy={isLoading} className="-m-1 overflow-y-auto p-1">
          {entries?.map((entry) => (
            <li key={entry.category}>
              <button
                type="button"
                title={entry.category}
                aria-current={entry.category === category}
                disabled={isBusy}
                className="block h-[30px] w-full truncate rounded-md px-3 text-left hover:bg-background-secondary aria-[current=true]:bg-background-tertiary"
                onClick={() => void leaveMemory(() => openMemory(entry))}
              >
                {entry.category}
              </button>
            </li>
          ))}
        </ul>
        {entries?.length === 0 && (
          <p className="text-center text-xs text-text-tertiary">还没有记忆</p>
        )}
      </div>
      <div className="flex min-w-0 flex-1 flex-col gap-2">
        <Input
          ref={nameField}
          aria-label="分类名称"
          placeholder="分类名称，例如：写作偏好"
          className="shrink-0"
          value={category}
          disabled={isBusy}
          onChange={({ target }) => editMemory({ category: target.value })}
        />
        <Textarea
          aria-label="记忆内容"
          placeholder="一行写一条偏好；可以用空行分隔多条记忆。"
          className="flex-1 resize-none"
          value={content}
          disabled={isBusy}
          onChange={({ target }) => editMemory({ content: target.value })}
        />
        {/* A button that is really disabled would lose the keyboard while it works. */}
        <div className="mt-2 flex justify-end gap-2 *:aria-disabled:opacity-50">
          {entries?.some((entry) => entry.category === category) && (
            <Button
              variant="outline"
              className="text-text-danger"
              aria-disabled={isSaving}
              onClick={isSaving ? undefined : () => void deleteCategory()}
            >
              删除分类
            </Button>
          )}
          <Button
            disabled={!category.trim()}
            aria-disabled={isSaving}
            onClick={() => void saveMemory()}
          >
            保存记忆
          </Button>
        </div>
      </div>
    </>
  );
}
