/*
 * Holds the state of the memory editor in one store: the place, its stored entries, and the
 * category and text being edited. showMemories changes the place and loads its entries; openMemory
 * and editMemory fill the editor. Saving, deleting and switching the feature share one guard, so
 * they cannot overlap, and the first two reload the list afterwards. Answers are applied only
 * while the place object they were asked for is still the current one.
 */
import type { MemoryEntry, MemoryScope } from '../../../shared/account.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { createStore } from '../../lib/store.ts';
import { confirmDiscarding, showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { showErrorToast, toast } from '../../shell/toasts/toasts.ts';
import { failureText } from '../requests.ts';

/** Whose memories are shown. Each showing has an object of its own, which tells late answers apart. */
interface Place {
  scope: MemoryScope;
  folder: string | undefined;
}

interface MemoryEditor extends MemoryEntry {
  place: Place;
  /** Null until they have been read. */
  entries: readonly MemoryEntry[] | null;
  /** The content with which editing began. */
  opened: string;
  isLoading: boolean;
  /**
   * Not part of nothingShown: a save that is still running when the place changes keeps blocking
   * the next one.
   */
  isSaving: boolean;
}

export const blankEntry: MemoryEntry = { category: '', content: '' };

const nothingShown = (place: Place) => ({
  place,
  entries: null,
  opened: '',
  ...blankEntry,
  isLoading: true,
});

export const memoryEditor = createStore<MemoryEditor>({
  ...nothingShown({ scope: 'personal', folder: undefined }),
  isSaving: false,
});

const change = (part: Partial<MemoryEditor>) =>
  memoryEditor.set({ ...memoryEditor.get(), ...part });
/**
 * Compares identity, not contents; showing the same folder again makes a new place and turns
 * earlier answers away.
 */
const isShown = (place: Place) => memoryEditor.get().place === place;

/**
 * Leaves opened alone, because a save needs the text from before the typing to tell which lines
 * were removed.
 */
export const editMemory = (part: Partial<MemoryEntry>): void => change(part);

export const openMemory = (entry: MemoryEntry): void => change({ ...entry, opened: entry.content });

/**
 * Compares with the entry stored under the typed name, not with the opened text. Renaming a
 * category with content thus counts as an edit, while a new name without content does not. Spaces
 * and line breaks at the ends are ignored.
 */
export function isMemoryEdited({ entries, category, content }: MemoryEditor): boolean {
  const stored = entries?.find((entry) => entry.category === category.trim())?.content ?? '';
  return content.trim() !== stored.trim();
}

/** Calls `leave` unless the user wants to go on with what was typed. */
export async function leaveMemory(leave: () => void): Promise<void> {
  if (!isMemoryEdited(memoryEditor.get()) || (await confirmDiscarding())) leave();
}

async function loadEntries(place: Place): Promise<void> {
  try {
    const entries = await desktopBridge.orvaneListMemories(place.scope, place.folder);
    if (isShown(place)) change({ entries, isLoading: false });
  } catch (error) {
    // A failure for a place that has been left is not reported.
    if (!isShown(place)) return;
    // The entries stay as they were: null after a first load, the former list after a reload.
    change({ isLoading: false });
    showErrorToast({ msg: failureText(error, '读取记忆失败') });
  }
}

/** Begins with an empty editor: what was typed for one place is never saved into another. */
export function showMemories(scope: MemoryScope, folder?: string): Promise<void> {
  const place = { scope, folder };
  change(nothingShown(place));
  return loadEntries(place);
}

/** One change at a time; `work` answers what to tell when it has succeeded. */
async function whileSaving(work: () => Promise<string>, failure: string): Promise<void> {
  // This check and the change below run without a wait between them, so a second call cannot slip
  // through.
  if (memoryEditor.get().isSaving) return;
  change({ isSaving: true });
  try {
    toast.success(await work());
  } catch (error) {
    showErrorToast({ msg: failureText(error, failure) });
  } finally {
    change({ isSaving: false });
  }
}

/** What the agent or another window has added meanwhile stays: each memory is a line. */
async function withLinesSince(category: string, edited: MemoryEditor): Promise<string> {
  const { place, opened, content } = edited;
  const stored = await desktopBridge.orvaneListMemories(place.scope, place.folder);
  const now = stored.find((entry) => entry.category === category)?.content ?? '';
  // Lines from the opening or the typed text are not added again. With opened A, B, typed A, C and
  // stored A, B, D, the result is A, C, D. The empty line counts as known, so blank lines of the
  // stored text are not appended.
  const known = new Set(['', ...`${opened}\n${content}`.split('\n')]);
  const added = now.split('\n').filter((line) => !known.has(line));
  return [content, ...added].join('\n');
}

export async function saveMemory(): Promise<void> {
  // Taken once, so that the text and the place belong together even if another place is shown
  // during the save.
  const edited = memoryEditor.get();
  const { place } = edited;
  const category = edited.category.trim();
  if (!category) return;
  await whileSaving(async () => {
    const content = await withLinesSince(category, edited);
    await desktopBridge.orvaneSaveMemory(category, content, place.scope, place.folder);
    // Makes the merged text the new starting point; otherwise the next save would compare with
    // lines from before this one.
    if (isShown(place)) openMemory({ category, content });
    // Handles its own failure, so a list that cannot be reloaded does not turn a finished save
    // into a failed one.
    await loadEntries(place);
    return '记忆已保存，新会话会读取更新后的内容';
  }, '保存记忆失败');
}

export async function deleteMemory(): Promise<void> {
  // Read before the question, so that exactly the category named in it is deleted.
  const { place, category } = memoryEditor.get();
  const isConfirmed = await showConfirmDialog({
    title: '删除分类记忆',
    message: `删除「${category}」分类中的全部记忆？`,
    confirmLabel: '删除记忆',
    tone: 'danger',
    icon: 'trash',
  });
  if (!isConfirmed) return;
  await whileSaving(async () => {
    await desktopBridge.orvaneDeleteMemory(category, place.scope, place.folder);
    if (isShown(place)) openMemory(blankEntry);
    await loadEntries(place);
    return '记忆已删除';
  }, '删除记忆失败');
}

export function switchMemory(
  enabled: boolean,
  store: (enabled: boolean) => Promise<void>,
): Promise<void> {
  // Goes through the same guard, so the feature is not switched while a save or deletion is
  // running.
  return whileSaving(async () => {
    await store(enabled);
    return enabled ? '记忆已开启，新会话生效' : '记忆已关闭，新会话生效';
  }, '切换记忆功能失败');
}
