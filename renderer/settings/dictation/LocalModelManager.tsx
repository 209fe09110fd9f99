/*
 * Lists the local speech models and lets the user download, cancel, delete and choose them. The
 * list and the progress of downloads live in the stores of speechModels.ts, whose functions reload
 * the list after each change; the chosen model lives in the config. Loading the list when the
 * manager appears also takes up the following of downloads that already run. Failures of loading,
 * downloading, cancelling and deleting end up in one line below the list, while a download that
 * fails on its way is told in the row of its model.
 */
import { Check, Download, Trash2, X } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { formatByteCount } from '../../../shared/byteCount.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { LOCAL_WHISPER_MODEL } from '../../agent/providers/dictation.ts';
import type { DictationModel } from '../../agent/records/localModels.ts';
import { useStore } from '../../lib/store.ts';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { useIntl } from '../../shell/i18n.ts';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { Radio } from '../../shell/ui/Checkbox.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { ProgressBar } from '../../shell/ui/ProgressBar.tsx';
import { useSaveConfig } from '../agentConfig/useAgentConfig.tsx';
import { speechModelMessages as texts } from './dictationMessages.ts';
import {
  cancelSpeechDownload,
  deleteSpeechModel,
  downloadSpeechModel,
  loadSpeechModels,
  speechDownloads,
  speechModels,
} from './speechModels.ts';

/** The models that recognise speech on this computer. */
export function LocalModelManager() {
  const { formatMessage } = useIntl();
  const models = useStore(speechModels);
  const chosen = useConfig().config[LOCAL_WHISPER_MODEL];
  const save = useSaveConfig();
  // Matters only while no model beyond the recommended ones is downloaded or being downloaded;
  // otherwise the whole list is shown anyway.
  const [showsAll, setShowsAll] = useState(false);
  const [failure, setFailure] = useState('');

  /** Tells of a failure until the next attempt. */
  async function attempt(failed: string, work: () => Promise<unknown>): Promise<void> {
    setFailure('');
    try {
      await work();
    } catch (error) {
      // The given text goes to the console only; the user reads the message taken from the error.
      console.error(failed, error);
      setFailure(getErrorMessage(error));
    }
  }
  useEffect(() => {
    loadSpeechModels().catch((error: unknown) => {
      console.error('Failed to load the speech models:', error);
      setFailure(getErrorMessage(error));
    });
  }, []);

  // Whoever downloads their first model wants to use it.
  const only = models?.filter(({ downloaded }) => downloaded) ?? [];
  // With no choice made and only 'small' downloaded, this is 'small'. With two downloaded it is
  // undefined, as nothing tells which one is wanted, and an existing choice is never replaced.
  const first = !chosen && only.length === 1 ? only[0]?.id : undefined;
  const choose = useEffectEvent((id: string) => save(LOCAL_WHISPER_MODEL, id));
  // Depends on the id alone, so the choice is saved once when a single model turns up, not on each
  // render while the save is under way.
  useEffect(() => {
    if (first) void choose(first);
  }, [first]);

  // Deletes after a confirmation and clears the choice if it was this model. A failed deletion
  // throws before the choice is touched, so the model stays chosen.
  async function remove({ id }: DictationModel): Promise<void> {
    const isSure = await showConfirmDialog({
      title: formatMessage(texts.deleteConfirm),
      tone: 'danger',
      icon: 'trash',
    });
    if (!isSure) return;
    await attempt('Failed to delete model:', async () => {
      // Resolves only after the list has been loaded again, so the deleted model no longer counts
      // as downloaded when the choice is cleared. If exactly one other model is left on the disk,
      // the effect above then chooses that one.
      await deleteSpeechModel(id);
      // The choice goes last: the only model there is would be chosen again.
      if (id === chosen) await save(LOCAL_WHISPER_MODEL, '');
    });
  }

  // Until the first list arrives there is nothing to draw but a failure to load it.
  if (!models) return <ErrorLine text={failure} />;
  const others = models.filter((model) => !model.recommended);
  // A model that takes up space or is being downloaded has to be in sight, or it could not be
  // deleted or cancelled.
  const hasOthers = others.some(({ downloaded, downloadInProgress }) => {
    return downloaded || downloadInProgress;
  });
  // Take four models of which one is recommended: one is shown, and the button offers the 3
  // others. Once one of those is downloaded or on its way, all four are shown and the button
  // disappears, since there is nothing left to hide.
  const shown = showsAll || hasOthers ? models : models.filter(({ recommended }) => recommended);
  return (
    <div className="grid gap-2 border-t py-3">
      <p className="text-xs text-text-secondary">{formatMessage(texts.gpuAcceleration)}</p>
      {models.length === 0 && <p>{formatMessage(texts.noModels)}</p>}
      <ul className="grid gap-2">
        {shown.map((model) => (
          <SpeechModelRow
            key={model.id}
            model={model}
            isChosen={model.id === chosen}
            choose={() => void save(LOCAL_WHISPER_MODEL, model.id)}
            download={() =>
              void attempt('Failed to start download:', () => downloadSpeechModel(model.id))
            }
            cancel={() =>
              void attempt('Failed to cancel download:', () => cancelSpeechDownload(model.id))
            }
            remove={() => void remove(model)}
          />
        ))}
      </ul>
      <ErrorLine text={failure} />
      {others.length > 0 && !hasOthers && (
        <Button
          size="xs"
          variant="ghost"
          className="justify-self-start"
          onClick={() => setShowsAll(!showsAll)}
        >
          {showsAll
            ? formatMessage(texts.showRecommended)
            : formatMessage(texts.showAll, { count: others.length })}
        </Button>
      )}
    </div>
  );
}

/**
 * The actions are already bound to the model, and their results are the manager's concern, so the
 * row just calls them.
 */
interface SpeechModelRowProps {
  model: DictationModel;
  isChosen: boolean;
  choose: () => void;
  download: () => void;
  cancel: () => void;
  remove: () => void;
}

/**
 * Draws one of three states: downloaded with a delete button, in progress with a percentage and a
 * cancel button, or ready to download. Downloaded is asked first and wins if both flags are set.
 */
function SpeechModelRow({
  model,
  isChosen,
  choose,
  download,
  cancel,
  remove,
}: SpeechModelRowProps) {
  const { formatMessage } = useIntl();
  const { id, sizeMb, description, recommended, downloaded, downloadInProgress } = model;
  // Undefined if nothing has been noted for this model. The entry can outlive the download, which
  // is how a failure stays readable, so the progress bar also asks for downloadInProgress.
  const progress = useStore(speechDownloads, (downloads) => downloads[id]);
  const title = id.charAt(0).toUpperCase() + id.slice(1);
  // Serves as the label of the radio button once the model is downloaded and as plain text before,
  // so a model that is not there cannot be chosen.
  const words = (
    <>
      <span className="flex flex-wrap items-center gap-2">
        {title}
        <span className="text-xs text-text-secondary">{sizeMb}MB</span>
        {recommended && <Badge tone="info">{formatMessage(texts.recommended)}</Badge>}
        {isChosen && <Badge tone="success">{formatMessage(texts.active)}</Badge>}
      </span>
      <span className="block text-xs text-text-secondary">{description}</span>
      {recommended && (
        <span className="block text-xs text-text-info">
          {formatMessage(texts.recommendedForHardware)}
        </span>
      )}
    </>
  );
  // Between the start of a download and its first progress report the percentage reads 0; later it
  // is rounded, so 42.6 is shown as 43%.
  return (
    <li className="grid gap-2 rounded-md border px-3 py-2">
      <div className="flex items-center gap-3">
        <div className="min-w-0 flex-1">
          {downloaded ? (
            <Radio name="speech-model" checked={isChosen} onChange={choose}>
              {words}
            </Radio>
          ) : (
            words
          )}
        </div>
        {downloaded ? (
          <>
            <span className="flex shrink-0 items-center gap-1 text-xs text-text-success">
              <Check aria-hidden className="size-3.5" />
              {formatMessage(texts.downloaded)}
            </span>
            <IconButton size="sm" label={`删除 ${title}`} onClick={remove}>
              <Trash2 aria-hidden />
            </IconButton>
          </>
        ) : downloadInProgress ? (
          <>
            <span className="shrink-0 text-xs tabular-nums">
              {Math.round(progress?.progressPercent ?? 0)}%
            </span>
            <IconButton size="sm" label={`取消下载 ${title}`} onClick={cancel}>
              <X aria-hidden />
            </IconButton>
          </>
        ) : (
          <Button size="xs" variant="outline" onClick={download}>
            <Download aria-hidden />
            {formatMessage(texts.download)}
          </Button>
        )}
      </div>
      {downloadInProgress && progress && (
        <div className="flex items-center gap-3 text-xs text-text-secondary tabular-nums">
          <ProgressBar aria-label={title} max={100} value={progress.progressPercent} />
          <span className="shrink-0">
            {[progress.bytesDownloaded, progress.totalBytes].map(formatByteCount).join(' / ')}
          </span>
        </div>
      )}
      {progress?.status === 'failed' && <ErrorLine text={progress.error ?? ''} />}
    </li>
  );
}
