/*
 * Shows the local models on one settings page: downloads in progress or ended early, models ready
 * for use, and the search for new ones. Models, downloads and the failure text live in stores of
 * `localInference.ts`; the rows call its functions and redraw when the stores change. A download
 * started in the search is followed first and then scrolled into view. The page itself keeps only
 * which model's settings dialog is open.
 */
import { Cpu, MemoryStick, Settings2, Trash2, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { formatByteCount } from '../../../shared/byteCount.ts';
import type { LocalDownloadProgress, LocalModelEntry } from '../../agent/records/localModels.ts';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { Radio } from '../../shell/ui/Checkbox.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { ProgressBar } from '../../shell/ui/ProgressBar.tsx';
import { SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { defaultModel } from '../modelAndProvider.ts';
import { HuggingFaceModelSearch } from './HuggingFaceModelSearch.tsx';
import { HuggingFaceSignInPrompt } from './HuggingFaceSignInPrompt.tsx';
import {
  cancelDownload,
  chooseLocalModel,
  deleteModel,
  discardDownload,
  evictModel,
  followDownload,
  LOCAL_PROVIDER,
  localDownloads,
  localFailure,
  localModels,
  reloadLocalModels,
  retryDownload,
} from './localInference.ts';
import { inferenceMessages as texts } from './localModelMessages.ts';
import { ModelSettingsDialog } from './ModelSettingsDialog.tsx';
import { VisionEncoderBadge } from './VisionEncoderBadge.tsx';

/**
 * How often the models are read again while a vision encoder is downloading.
 */
const ENCODER_LOOK_MS = 2_000;

export function LocalInferenceSettings() {
  const { formatMessage } = useIntl();
  // A store without a value yet is treated as an empty list.
  const models = useStore(localModels) ?? [];
  // Completed downloads leave this list, while failed and cancelled ones stay so that they can be
  // retried or dismissed.
  const downloads = Object.values(useStore(localDownloads)).filter(
    ({ status }) => status !== 'completed',
  );
  const failure = useStore(localFailure);
  // The id of the model whose dialog is open; '' closes it.
  const [settingsOf, setSettingsOf] = useState('');
  const downloadsCard = useRef<HTMLDivElement>(null);
  // `void` keeps the promise from being returned, since React takes an effect's return value for a
  // cleanup function.
  useEffect(() => void reloadLocalModels(), []);

  // Reduced to a boolean on purpose: as the effect's dependency it changes only when waiting
  // begins or ends. With `models` there instead, each reload that brings a new array would restart
  // the interval.
  const awaitsEncoder = models.some(
    ({ visionCapable, mmprojStatus }) => visionCapable && mmprojStatus?.state === 'Downloading',
  );
  useEffect(() => {
    // Polling stops by itself: once a reload shows no encoder downloading, the flag turns false
    // and the cleanup clears the timer.
    if (!awaitsEncoder) return undefined;
    const timer = setInterval(() => void reloadLocalModels(), ENCODER_LOOK_MS);
    return () => clearInterval(timer);
  }, [awaitsEncoder]);

  // Waits for the next frame so that React can first draw the row just added. The ref sits on a
  // wrapper that is rendered even without downloads, so it is already set when the first one
  // starts.
  const showDownloads = () =>
    requestAnimationFrame(() =>
      downloadsCard.current?.scrollIntoView({ behavior: 'smooth', block: 'nearest' }),
    );
  // Models in any other state get no row here, but they still count against `isEmpty` below.
  const ready = models.filter(({ status }) => status.state === 'Downloaded');
  const isEmpty = models.length === 0 && downloads.length === 0;
  // Only running downloads block the button in the search, so a failed or cancelled one can be
  // started again from there as well as by its retry button.
  const active = downloads.filter(({ status }) => status === 'downloading');
  // A failure takes the place of the empty note, because an empty list then does not prove that
  // there are no models.
  return (
    <>
      <SettingsCard
        title={formatMessage(texts.title)}
        description={formatMessage(texts.description)}
      >
        {failure ? (
          <ErrorLine text={failure} />
        ) : (
          isEmpty && <EmptyState icon={Cpu} title={formatMessage(texts.noModels)} />
        )}
      </SettingsCard>
      <HuggingFaceSignInPrompt description={formatMessage(texts.huggingFaceSignInNote)} />
      <div ref={downloadsCard} className="empty:hidden">
        {downloads.length > 0 && (
          <SettingsCard title={formatMessage(texts.downloading)}>
            <ul className="grid gap-2">
              {downloads.map((download) => (
                <DownloadRow
                  key={download.modelId}
                  download={download}
                  retry={() => void retryDownload(download.modelId).then(showDownloads)}
                />
              ))}
            </ul>
          </SettingsCard>
        )}
      </div>
      {ready.length > 0 && (
        <SettingsCard title={formatMessage(texts.downloadedModels)}>
          <ul className="grid gap-2">
            {ready.map((model) => (
              <ModelRow key={model.id} model={model} openSettings={() => setSettingsOf(model.id)} />
            ))}
          </ul>
        </SettingsCard>
      )}
      <HuggingFaceModelSearch
        onDownloadStarted={(id, request) => {
          // Following comes first, so that the download can be in the store before the scroll
          // looks for its card.
          followDownload(id, request);
          showDownloads();
        }}
        activeDownloadIds={new Set(active.map(({ modelId }) => modelId))}
        downloadedModelIds={new Set(ready.map(({ id }) => id))}
      />
      {settingsOf && (
        <ModelSettingsDialog
          title={formatMessage(texts.modelSettings)}
          description={settingsOf}
          modelId={settingsOf}
          onClose={() => setSettingsOf('')}
        />
      )}
    </>
  );
}

/**
 * Rounds to the nearest unit: 42.4 reads 42s, and 150 seconds are 2.5 minutes and read 3m.
 */
function timeText(seconds: number): string {
  return seconds < 60 ? `${Math.round(seconds)}s` : `${Math.round(seconds / 60)}m`;
}

interface DownloadRowProps {
  download: LocalDownloadProgress;
  /**
   * Supplied by the parent because a retry also scrolls to the downloads card, which a row cannot
   * reach.
   */
  retry: () => void;
}

function DownloadRow({ download, retry }: DownloadRowProps) {
  const { formatMessage } = useIntl();
  const { modelId, status, bytesDownloaded, totalBytes, progressPercent } = download;
  // Speed and remaining time may be absent; they are left out then, and also at 0.
  const { speedBps, etaSeconds, error } = download;
  const isRunning = status === 'downloading';
  // Only a fallback for a download that ended without an error text of its own. Any status but
  // 'cancelled' gets the failure wording, though a running row never shows it.
  const ended = status === 'cancelled' ? texts.downloadCancelled : texts.downloadFailed;
  return (
    <li className="grid gap-2 rounded-md border px-3 py-2">
      <div className="flex min-h-6 items-center gap-2">
        <span className="min-w-0 flex-1 wrap-anywhere">{modelId}</span>
        {isRunning ? (
          <IconButton
            size="sm"
            label={formatMessage(texts.cancelDownload, { model: modelId })}
            onClick={() => void cancelDownload(modelId)}
          >
            <X aria-hidden />
          </IconButton>
        ) : (
          <>
            <Button size="xs" variant="outline" onClick={retry}>
              {formatMessage(texts.retry)}
            </Button>
            <Button size="xs" variant="ghost" onClick={() => void discardDownload(modelId)}>
              {formatMessage(texts.dismiss)}
            </Button>
          </>
        )}
      </div>
      {isRunning ? (
        <>
          <ProgressBar aria-label={modelId} max={100} value={progressPercent} />
          <p className="flex flex-wrap gap-x-3 text-xs text-text-secondary tabular-nums">
            <span>
              {formatMessage(texts.downloadProgress, {
                downloaded: formatByteCount(bytesDownloaded),
                total: formatByteCount(totalBytes),
                percent: progressPercent.toFixed(0),
              })}
            </span>
            {Boolean(speedBps) && <span>{formatByteCount(speedBps!)}/s</span>}
            {Boolean(etaSeconds) && (
              <span>{formatMessage(texts.remaining, { time: timeText(etaSeconds!) })}</span>
            )}
          </p>
        </>
      ) : status === 'failed' ? (
        <ErrorLine text={error || formatMessage(ended)} />
      ) : (
        <p className="text-text-secondary">{error || formatMessage(ended)}</p>
      )}
    </li>
  );
}

interface ModelRowProps {
  model: LocalModelEntry;
  /**
   * The dialog belongs to the page, so the rows share one and at most one is open.
   */
  openSettings: () => void;
}

function ModelRow({ model, openSettings }: ModelRowProps) {
  const { formatMessage } = useIntl();
  const [isEvicting, setIsEvicting] = useState(false);
  const { id, sizeBytes, isLoaded, recommended } = model;
  // Provider and model must both match, since another provider may offer a model with the same id.
  const isActive = useStore(
    defaultModel,
    (chosen) => chosen.provider === LOCAL_PROVIDER && chosen.model === id,
  );

  // Nothing is deleted until the dialog is confirmed; any falsy answer leaves the model alone.
  async function remove(): Promise<void> {
    const isSure = await showConfirmDialog({
      title: formatMessage(texts.deleteConfirm),
      tone: 'danger',
      icon: 'trash',
    });
    if (isSure) await deleteModel(id);
  }

  // The radio holds no state of its own: `checked` comes from the default model, so the mark moves
  // when that store changes and not on the click itself.
  return (
    <li
      className={classes(
        'flex items-center gap-1 rounded-md border px-3 py-2',
        isActive && 'border-border-tertiary bg-background-secondary',
      )}
    >
      <Radio
        className="min-w-0 flex-1"
        name="local-model"
        checked={isActive}
        onChange={() => void chooseLocalModel(id)}
      >
        <span className="block wrap-anywhere">{id}</span>
        <span className="flex flex-wrap items-center gap-2 text-xs text-text-secondary">
          {formatByteCount(sizeBytes)}
          {isLoaded && <Badge tone="success">{formatMessage(texts.loadedInMemory)}</Badge>}
          {recommended && <Badge tone="info">{formatMessage(texts.recommended)}</Badge>}
          <VisionEncoderBadge model={model} />
        </span>
      </Radio>
      <IconButton
        label={formatMessage(texts.modelSettingsTitle)}
        aria-label={`${formatMessage(texts.modelSettingsTitle)} ${id}`}
        onClick={openSettings}
      >
        <Settings2 aria-hidden />
      </IconButton>
      {isLoaded && (
        <IconButton
          label={formatMessage(texts.evictFromMemory)}
          aria-label={`${formatMessage(texts.evictFromMemory)} ${id}`}
          disabled={isEvicting}
          onClick={() => {
            // Blocks a second click while the model is being evicted. `finally` clears the flag
            // after a failure too, so the button cannot stay disabled.
            setIsEvicting(true);
            void evictModel(id).finally(() => setIsEvicting(false));
          }}
        >
          <MemoryStick aria-hidden />
        </IconButton>
      )}
      <IconButton
        label={formatMessage(texts.deleteModel, { model: id })}
        onClick={() => void remove()}
      >
        <Trash2 aria-hidden />
      </IconButton>
    </li>
  );
}
