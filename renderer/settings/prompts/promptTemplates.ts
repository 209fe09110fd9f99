/*
 * Keeps the list of prompt templates and the one being edited in two stores, and carries their
 * changes to the agent. Opening a template first sets it without `stored`, then fills it in when
 * the agent answers; saving and resetting call the agent first and adjust the editor afterwards.
 * Answers may arrive after the user has moved on, so each is checked against the current state
 * before it is used.
 */
import { getAcpClient } from '../../agent/connection/acpConnection.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';
import { noteUnsavedEdits } from '../../shell/navigation/unsavedEdits.ts';

interface ListedPrompt {
  name: string;
  description: string;
  isCustomized: boolean;
}

interface StoredPrompt {
  content: string;
  defaultContent: string;
  isCustomized: boolean;
}

export interface OpenPrompt {
  name: string;
  /** Missing until the agent has answered. */
  stored?: StoredPrompt;
  text: string;
}

export const prompts = createStore<readonly ListedPrompt[]>([]);

/** The template in the editor. With unsaved changes it waits for a user who left the tab. */
export const openPrompt = createStore<OpenPrompt | undefined>(undefined);
openPrompt.subscribe(() => noteUnsavedEdits('prompt', hasUnsavedChanges(openPrompt.get())));

const askForList = latestOnly();
const askForPrompt = latestOnly();

export function hasUnsavedChanges(open: OpenPrompt | undefined): boolean {
  // Without `stored` there is nothing to compare with, so a template still loading counts as
  // unchanged. With 'one' stored, the text 'one two' is a change, and typing it back to 'one' ends
  // it.
  return open?.stored !== undefined && open.text !== open.stored.content;
}

export async function loadPrompts(): Promise<void> {
  const isLatest = askForList();
  const { nimbrel } = await getAcpClient();
  const listed = await nimbrel.configPromptsList_unstable({});
  // An answer overtaken by a later request is dropped. If the call fails, the earlier list stays.
  if (isLatest()) prompts.set(listed.prompts);
}

export async function editPrompt(name: string): Promise<void> {
  const isLatest = askForPrompt();
  openPrompt.set({ name, text: '' });
  const { nimbrel } = await getAcpClient();
  const stored = await nimbrel.configPromptsGet_unstable({ name });
  if (isLatest()) openPrompt.set({ name, stored, text: stored.content });
}

export function closePrompt(): void {
  // Starting a new request makes the checks of earlier ones fail, so a late answer can't reopen
  // the editor.
  askForPrompt();
  openPrompt.set(undefined);
}

export function setPromptText(text: string): void {
  const open = openPrompt.get();
  if (open) openPrompt.set({ ...open, text });
}

/** Changes the editor only while it still holds the template `name`. */
function changeOpen(name: string, change: (stored: StoredPrompt) => Partial<OpenPrompt>): void {
  const open = openPrompt.get();
  if (open?.name === name && open.stored) openPrompt.set({ ...open, ...change(open.stored) });
}

export async function savePrompt({ name, text: content }: OpenPrompt): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.configPromptsSave_unstable({ name, content });
  // `text` is left alone: what was typed while the save was under way stays and counts as unsaved
  // against the new `content`.
  changeOpen(name, (stored) => ({ stored: { ...stored, content, isCustomized: true } }));
}

export async function resetPrompt(name: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.configPromptsReset_unstable({ name });
  changeOpen(name, ({ defaultContent }) => ({
    stored: { content: defaultContent, defaultContent, isCustomized: false },
    text: defaultContent,
  }));
}

/** Stops at the first that fails. */
export async function resetAllPrompts(): Promise<void> {
  for (const { name, isCustomized } of prompts.get()) if (isCustomized) await resetPrompt(name);
}
