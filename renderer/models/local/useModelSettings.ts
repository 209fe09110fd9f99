/*
 * Loads and saves the settings of one model and lists the built-in chat templates. Mounting or a
 * new `modelId` reads both, and `reload` does so again; `save` shows the change at once and queues
 * the write. The queue `lastSave` is shared by all users of the hook, and reads of settings wait
 * for it too, so a panel opened right after a save does not read around it.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import {
  listBuiltinChatTemplates,
  readLocalModelSettings,
  updateLocalModelSettings,
} from '../../agent/providers/localModels.ts';
import type { LocalModelSettings } from '../../agent/records/localModels.ts';
import { useIntl } from '../../shell/i18n.ts';
import { panelMessages as texts } from './panelMessages.ts';

/** The template that most models understand. */
export const USUAL_TEMPLATE = 'chatml';

/** Saves of all panels run one after the other: an older one must never win. */
let lastSave: Promise<unknown> = Promise.resolve();

/** Either may fail without the other. */
const readAll = (modelId: string) =>
  Promise.allSettled([
    lastSave.then(() => readLocalModelSettings(modelId)),
    listBuiltinChatTemplates(),
  ]);
type Answers = Awaited<ReturnType<typeof readAll>>;

/** The settings of one model. Nothing is saved before they were read, or defaults would replace them. */
export function useModelSettings(modelId: string) {
  const { formatMessage } = useIntl();
  const [settings, setSettings] = useState<LocalModelSettings>();
  const [templates, setTemplates] = useState<readonly string[]>([USUAL_TEMPLATE]);
  const [isLoading, setIsLoading] = useState(true);
  const [failure, setFailure] = useState('');
  const [isSaving, setIsSaving] = useState(false);
  const newest = useRef(0);

  // A failed or empty template list keeps the names already held, at first just `USUAL_TEMPLATE`;
  // only failed settings reach `failure`.
  function take([read, names]: Answers): void {
    if (names.status === 'fulfilled' && names.value.length > 0) setTemplates(names.value);
    if (read.status === 'fulfilled') setSettings(read.value);
    else setFailure(formatMessage(texts.readFailed, { error: getErrorMessage(read.reason) }));
    setIsLoading(false);
  }
  const takeFirst = useEffectEvent(take);
  useEffect(() => {
    let isWanted = true;
    void readAll(modelId).then((answers) => isWanted && takeFirst(answers));
    return () => {
      isWanted = false;
    };
  }, [modelId]);

  function save(changed: LocalModelSettings): void {
    // With two quick saves, numbered 1 and 2, the end of save 1 finds `newest` at 2 and leaves
    // `isSaving` on until save 2 ends.
    const number = (newest.current += 1);
    setSettings(changed);
    setIsSaving(true);
    setFailure('');
    const saved = lastSave.then(() => updateLocalModelSettings(modelId, changed));
    // The queue must never hold a rejection, or later saves and reads would fail with it; `saved`
    // still carries the error for the message.
    lastSave = saved.catch(() => undefined);
    saved
      .catch((error: unknown) => {
        console.error('Failed to save settings:', error);
        setFailure(formatMessage(texts.saveFailed, { error: getErrorMessage(error) }));
      })
      .finally(() => number === newest.current && setIsSaving(false));
  }

  function reload(): void {
    setIsLoading(true);
    setFailure('');
    void readAll(modelId).then(take);
  }

  return { settings, templates, isLoading, isSaving, failure, save, reload };
}
