/*
 * Searches for model repositories, opens one at a time and starts the download of a chosen
 * variant. Typed text waits for a pause, then goes to `findRepositories`; each repository found
 * already carries its variants, so opening one sends no further request. Once a download has
 * started, its id and request go to the parent through `onDownloadStarted`. The parent's two id
 * sets then flow back down and decide which variants show as running or finished.
 */
import { Check, ChevronDown, ChevronRight, Download } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import {
  downloadLocalInferenceModel,
  type LocalModelDownloadRequest,
} from '../../agent/providers/localModels.ts';
import type { ModelVariant } from '../../agent/records/localModels.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { classes } from '../../shell/classes.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { SearchField } from '../../shell/ui/SearchField.tsx';
import { SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { searchMessages as texts } from './localModelMessages.ts';
import {
  findRepositories,
  formatDownloadCount,
  formatVariantSize,
  type FoundRepository,
  isTooLarge,
} from './modelSearch.ts';

/**
 * Each keystroke restarts this wait, so a word typed without a longer pause costs one search.
 */
const TYPING_PAUSE_MS = 300;

interface HuggingFaceModelSearchProps {
  /**
   * Called only after the download was accepted, with the id that the start call returned.
   */
  onDownloadStarted: (modelId: string, request: LocalModelDownloadRequest) => void;
  /**
   * Both sets hold model ids and are compared with a variant's `modelId`, not with its
   * `downloadId`.
   */
  activeDownloadIds: ReadonlySet<string>;
  downloadedModelIds: ReadonlySet<string>;
}

/** The newest search alone decides what is shown, also when an older one answers later. */
function useSearch() {
  const { formatMessage } = useIntl();
  const [repositories, setRepositories] = useState<readonly FoundRepository[]>([]);
  const [message, setMessage] = useState('');
  const [isSearching, setIsSearching] = useState(false);
  // Kept in a ref so that it outlives renders without causing one.
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // The function is passed as an initializer, so React keeps one `ask` for the component's life. A
  // new one in each render could not tell that an earlier search is outdated.
  const [ask] = useState(latestOnly);
  // Stops a search that is still waiting when the component goes away; a request already sent is
  // not cancelled.
  useEffect(() => () => clearTimeout(timer.current), []);

  async function run(query: string): Promise<void> {
    // Must come before the check for an empty query: clearing the field then also outdates a
    // running search, whose late answer would otherwise fill the list again.
    const isLatest = ask();
    setMessage('');
    setIsSearching(query.trim() !== '');
    // An empty query sends no request and drops the old results at once; for any other query they
    // stay visible until the new answer arrives.
    if (query.trim() === '') return setRepositories([]);
    try {
      const found = await findRepositories(query);
      // An outdated search leaves `isSearching` alone as well, because the spinner now belongs to
      // the newer one.
      if (!isLatest()) return;
      setRepositories(found);
      if (found.length === 0) setMessage(formatMessage(texts.noGgufModels));
    } catch (error) {
      console.error('Search failed:', error);
      // The failure is logged in any case but shown only for the newest search. Repositories found
      // earlier stay in the list beneath the message.
      if (!isLatest()) return;
      setMessage(`${formatMessage(texts.searchFailed)} ${getErrorMessage(error)}`);
    }
    // Reached only by the newest search, after success or failure alike.
    setIsSearching(false);
  }

  const search = (query: string) => {
    clearTimeout(timer.current);
    // `run` catches the errors of the request itself, so its promise can be dropped here.
    timer.current = setTimeout(() => void run(query), TYPING_PAUSE_MS);
  };
  return { repositories, message, isSearching, search };
}

export function HuggingFaceModelSearch(props: HuggingFaceModelSearchProps) {
  const { formatMessage } = useIntl();
  const [query, setQuery] = useState('');
  // The `repoId` of the open repository, or '' for none; a single string is what limits the list
  // to one open row. A new search does not reset it, so a repository that is found again is still
  // open.
  const [expanded, setExpanded] = useState('');
  const { repositories, message, isSearching, search } = useSearch();
  return (
    <SettingsCard title={formatMessage(texts.searchHuggingFace)}>
      <div className="relative">
        <SearchField
          className="w-full"
          placeholder={formatMessage(texts.searchPlaceholder)}
          value={query}
          onChange={(text) => {
            // The field follows each keystroke at once; only the search waits.
            setQuery(text);
            search(text);
          }}
        />
        {isSearching && <Spinner className="absolute top-2 right-2.5 text-text-secondary" />}
      </div>
      <output className="block text-text-secondary not-empty:mt-3">
        {!isSearching && message}
      </output>
      {repositories.length > 0 && (
        <ul className="mt-3 divide-y border-t" aria-busy={isSearching}>
          {repositories.map((repository) => {
            const { repoId, downloads } = repository;
            const isOpen = expanded === repoId;
            const Chevron = isOpen ? ChevronDown : ChevronRight;
            return (
              <li key={repoId}>
                <button
                  type="button"
                  aria-expanded={isOpen}
                  className="flex min-h-10 w-full items-center gap-2 rounded-sm py-1 text-left hover:bg-background-secondary"
                  onClick={() => setExpanded(isOpen ? '' : repoId)}
                >
                  <Chevron aria-hidden className="size-4 shrink-0 text-text-secondary" />
                  <span className="min-w-0 flex-1 wrap-anywhere">{repoId}</span>
                  <span className="shrink-0 pr-1 text-xs text-text-secondary tabular-nums">
                    ↓ {formatDownloadCount(downloads)}
                  </span>
                </button>
                {isOpen && <VariantList repository={repository} {...props} />}
              </li>
            );
          })}
        </ul>
      )}
    </SettingsCard>
  );
}

/**
 * Passes the parent's callback and id sets on to each row unchanged. The recommendation is a
 * position in `answer.variants`, so filtering or sorting the variants here would mark the wrong
 * row.
 */
function VariantList({
  repository: { repoId, answer },
  ...props
}: HuggingFaceModelSearchProps & { repository: FoundRepository }) {
  return (
    <ul className="grid gap-2 pb-3 pl-6">
      {answer.variants.map((variant, index) => (
        <VariantRow
          key={variant.downloadId}
          repoId={repoId}
          variant={variant}
          isRecommended={index === answer.recommendedIndex}
          availableBytes={answer.availableMemoryBytes}
          {...props}
        />
      ))}
    </ul>
  );
}

interface VariantRowProps extends HuggingFaceModelSearchProps {
  repoId: string;
  variant: ModelVariant;
  isRecommended: boolean;
  availableBytes: number;
}

function VariantRow({
  repoId,
  variant,
  isRecommended,
  availableBytes,
  onDownloadStarted,
  activeDownloadIds,
  downloadedModelIds,
}: VariantRowProps) {
  const { formatMessage } = useIntl();
  // Covers the time from the click until the start call settles, when `activeDownloadIds` cannot
  // yet know of the download.
  const [isStarting, setIsStarting] = useState(false);
  const [failure, setFailure] = useState('');
  const { modelId, backendId, variantId, label, sizeBytes, supported } = variant;
  const isDownloaded = downloadedModelIds.has(modelId);
  const isDownloading = activeDownloadIds.has(modelId);
  // The recommendation is a hint for choosing, so it goes once the variant is downloaded.
  const isMarked = isRecommended && !isDownloaded;

  async function start(): Promise<void> {
    setIsStarting(true);
    setFailure('');
    try {
      const request = { spec: repoId, backendId, variantId };
      // The await is evaluated before the callback is called, so a failed start never reaches the
      // parent. The parent gets the very request that was sent and can repeat it later.
      onDownloadStarted(await downloadLocalInferenceModel(request), request);
    } catch (error) {
      console.error('Download failed:', error);
      setFailure(getErrorMessage(error));
    } finally {
      // Runs after failure too, which frees the button for another try. After success the button
      // stays disabled only if the parent lists the model as active or downloaded.
      setIsStarting(false);
    }
  }

  // Only a warning: a variant too large for the available memory can still be downloaded.
  const warning = !isDownloaded && isTooLarge(variant, availableBytes);
  return (
    <li
      className={classes(
        'grid gap-1 rounded-md border px-3 py-2',
        isDownloaded && 'bg-background-secondary',
        isMarked && 'border-text-info',
      )}
    >
      <div className="flex items-center gap-3">
        <div className="min-w-0 flex-1">
          <div className="flex flex-wrap items-center gap-2">
            <Badge>{variant.format.toUpperCase()}</Badge>
            <span className="font-mono text-xs wrap-anywhere">{label}</span>
            <span className="text-xs text-text-secondary">{formatVariantSize(sizeBytes)}</span>
            {isMarked && <Badge tone="info">{formatMessage(texts.recommended)}</Badge>}
          </div>
          <p className="text-xs text-text-secondary">{variant.description}</p>
        </div>
        <Button
          size="xs"
          variant="outline"
          disabled={isDownloaded || isDownloading || isStarting || !supported}
          aria-label={`${formatMessage(texts.download)} ${label}`}
          onClick={() => void start()}
        >
          {isDownloaded ? (
            <Check aria-hidden />
          ) : isDownloading || isStarting ? (
            <Spinner />
          ) : (
            <Download aria-hidden />
          )}
          {isDownloaded && formatMessage(texts.downloaded)}
          {!isDownloaded && isDownloading && formatMessage(texts.downloading)}
          {!isDownloaded && !isDownloading && !isStarting && formatMessage(texts.download)}
        </Button>
      </div>
      {!supported && variant.unsupportedReason && (
        <p className="text-xs text-text-warning">{variant.unsupportedReason}</p>
      )}
      {warning && (
        <p className="text-xs text-text-warning">
          {formatMessage(texts.tooLarge, {
            size: formatVariantSize(sizeBytes),
            available: formatVariantSize(availableBytes),
          })}
        </p>
      )}
      <ErrorLine text={failure} />
    </li>
  );
}
