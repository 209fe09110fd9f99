/*
 * Shows the products of a turn once its run has ended: links to cloud documents, pictures, and
 * cards for files. The candidates come from the messages and the final answer, and are measured
 * only when the strip comes near the screen. The sizes then decide which candidates stay, and the
 * rest are drawn collapsed or in full. Opening documents at the end of a run goes its own way from
 * the same candidates and does not wait for the strip to be near. Without a file context nothing
 * is drawn, since the cards have nowhere to open.
 */
import { ChevronRight } from 'lucide-react';
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { cloudDocServices } from '../../../shared/cloudDocs.ts';
import { type CloudDocLink, collectCloudDocLinks } from '../../agent/activity/cloudDocLinks.ts';
import { detectDeliverables } from '../../agent/activity/fileChanges.ts';
import type { Message } from '../../agent/message.ts';
import { baseName } from '../../agent/paths.ts';
import { FileName } from '../../shell/files/FileName.tsx';
import { useIsNear } from '../../lib/useIsNear.ts';
import { useLoaded } from '../../lib/useLoaded.ts';
import { classes } from '../../shell/classes.ts';
import { CloudDocIcon } from '../../shell/files/CloudDocIcon.tsx';
import { useChatFiles } from '../../shell/files/chatFiles.ts';
import { fileKindLabel, formatFileSize, mediaTypeOf } from '../../shell/files/fileKinds.ts';
import { FileTypeIcon } from '../../shell/files/FileTypeIcon.tsx';
import type { GeneratedImage } from '../messages/generatedImages.ts';
import {
  collapseFiles,
  findDocumentsToOpen,
  findHeldImage,
  measureFiles,
  type ProjectPaths,
} from './deliveries.ts';
import { DeliveryCard, DeliveryCards } from './DeliveryCard.tsx';
import { InlineResultImage } from './InlineResultImage.tsx';

/**
 * One shared object, so that the candidates keep their identity through all renders of a running
 * turn.
 */
const NO_PATHS: ProjectPaths = { root: '', paths: [], named: new Set() };

/** Only a run whose end is seen here opens anything; a chat that is shown again does not. */
function useOpeningAtEnd(candidates: ProjectPaths, running: boolean, latest: boolean): void {
  const files = useChatFiles();
  const wasRunning = useRef(false);
  // An effect event reads the candidates of the latest render without being a dependency. As a
  // dependency, a new candidates object would rerun the effect, and its cleanup would drop an
  // opening that is still being looked up.
  const find = useEffectEvent(() => findDocumentsToOpen(candidates));
  const open = useEffectEvent((path: string) => (files?.openDocument ?? files?.open)?.(path));
  useEffect(() => {
    const hasEnded = wasRunning.current && !running && latest;
    // Must be stored before the early return, or the start of a run would never be remembered. It
    // also uses up the end of a run: a turn that becomes the latest afterwards opens nothing.
    wasRunning.current = running;
    if (!hasEnded) return;
    // The lookup is asynchronous. If a new run starts, the root changes or the strip is removed in
    // the meantime, the cleanup makes its result count for nothing.
    let isWanted = true;
    void find().then((paths) => isWanted && paths.forEach((path) => open(path)));
    return () => {
      isWanted = false;
    };
  }, [running, latest, files?.root]);
}

interface FileCardProps {
  path: string;
  /**
   * `undefined` while the file is not measured; the caption then gives the kind alone. A size of 0
   * is still shown as a size.
   */
  size: number | undefined;
  open: (path: string) => void;
}

function FileCard({ path, size, open }: FileCardProps) {
  const kind = fileKindLabel(path);
  return (
    <DeliveryCard
      icon={<FileTypeIcon name={path} />}
      caption={size === undefined ? kind : `${kind} · 本地 · ${formatFileSize(size)}`}
      title={path}
      aria-label={`打开 ${baseName(path)}（${kind}）`}
      data-chat-file={path}
      onClick={() => open(path)}
    >
      <FileName name={baseName(path)} />
    </DeliveryCard>
  );
}

/**
 * `url` must be absolute, because `new URL` throws on anything it cannot parse without a base.
 */
function CloudDocCard({ doc, browse }: { doc: CloudDocLink; browse: (url: string) => void }) {
  const { provider, url, title } = doc;
  return (
    <DeliveryCard
      icon={<CloudDocIcon provider={provider} className="size-[19px]" />}
      caption={`${cloudDocServices[provider].name} · ${new URL(url).hostname}`}
      title={url}
      data-chat-url={url}
      onClick={() => browse(url)}
    >
      {title}
    </DeliveryCard>
  );
}

interface DeliveriesStripProps {
  messages: readonly Message[];
  /** The final answer. */
  text: string;
  running: boolean;
  /** The newest turn: its documents open when its run ends. */
  latest: boolean;
  /** The pictures that the turn shows anyway. */
  images: readonly GeneratedImage[];
  /** The `pathKey` of each file that the turn lists elsewhere. */
  summarizedPaths?: ReadonlySet<string> | undefined;
}

/** What a finished turn delivered. Each entry opens in the workspace. */
export function DeliveriesStrip({
  messages,
  text,
  running,
  latest,
  images,
  summarizedPaths,
}: DeliveriesStripProps) {
  const files = useChatFiles();
  const root = files?.root;
  const candidates = useMemo((): ProjectPaths => {
    // The text grows with each chunk of a running answer, so detection waits until the run is
    // over.
    if (running || root === undefined) return NO_PATHS;
    const found = detectDeliverables(messages, text, root, summarizedPaths);
    // The first message marks the start of the turn; its time in seconds becomes milliseconds, so
    // 1,700 turns into 1,700,000. Without messages `start` stays undefined.
    const [first] = messages;
    return {
      root,
      paths: found.map(({ path }) => path),
      named: new Set(found.filter(({ isOnlyNamed }) => isOnlyNamed).map(({ path }) => path)),
      start: first && first.created * 1_000,
    };
  }, [messages, text, root, running, summarizedPaths]);
  const docs = useMemo(
    () => (running ? [] : collectCloudDocLinks(messages, text)),
    [messages, text, running],
  );
  const [watch, isNear] = useIsNear();
  // Far from the screen the empty candidates are measured instead, so no file is asked for its
  // size.
  const sizes = useLoaded(isNear ? candidates : NO_PATHS, measureFiles).value;
  const [isExpanded, setExpanded] = useState(false);
  useOpeningAtEnd(candidates, running, latest);

  const { named } = candidates;
  const isHeld = (path: string) => findHeldImage(images, candidates.root, path) !== undefined;
  // A size has three cases. A number shows the file. `null` hides it, unless the turn holds its
  // picture. `undefined` means not known yet: a linked `a.docx` is shown at once, while `npm` in
  // inline code stays hidden until it is measured.
  const shown = candidates.paths.filter((path) => {
    const size = sizes?.get(path);
    // Without its size, a name may be that of a command.
    return (size !== null && (size !== undefined || !named.has(path))) || isHeld(path);
  });
  // Has to come after all the hooks, which must run in the same order in each render.
  if (!files) return null;
  // What is only named counts once it is measured, and that waits until the reader comes near.
  if (shown.length + docs.length === 0) return named.size > 0 && <span ref={watch} />;
  const collapsed = collapseFiles(shown);
  // Taken from all shown files, not the collapsed ones, so a picture appears even while its card
  // is folded away. Held pictures are left out because the turn draws them already.
  const pictures = shown.filter((path) => mediaTypeOf(path) === 'image' && !isHeld(path));
  return (
    <section ref={watch} aria-label="本轮产物" className="min-w-0">
      <DeliveryCards>
        {docs.map((doc) => (
          <CloudDocCard key={doc.key} doc={doc} browse={files.browse} />
        ))}
      </DeliveryCards>
      <div className="flex flex-wrap">
        {pictures.map((path) => (
          <InlineResultImage key={path} root={candidates.root} path={path} open={files.open} />
        ))}
      </div>
      <DeliveryCards>
        {(isExpanded ? shown : collapsed).map((path) => (
          <FileCard key={path} path={path} size={sizes?.get(path) ?? undefined} open={files.open} />
        ))}
      </DeliveryCards>
      {shown.length > collapsed.length && (
        <button
          type="button"
          aria-expanded={isExpanded}
          className="mt-1 flex h-6 items-center gap-1 rounded-sm text-xs text-text-secondary hover:text-text-primary"
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? '收起产物' : '查看所有产物'} ({shown.length})
          <ChevronRight aria-hidden className={classes('size-3', isExpanded && 'rotate-90')} />
        </button>
      )}
    </section>
  );
}
