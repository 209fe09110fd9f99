/*
 * Shows the apps made on this machine and lets the user import, launch, export and delete them.
 * The list, its load error and `reload` come from `useLocalApps`; the query only filters what is
 * already loaded. The actions run through `attempt`, which turns a failure into the text of the
 * shared error line. Import and deletion reload the list afterwards, as they change it. The cards
 * hold no state and report clicks through callbacks.
 */
import { Download, SearchX, Trash2, TriangleAlert, Upload } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage, toTitleCase } from '../../agent/connection/agentErrors.ts';
import { type AppRecord, deleteApp, exportApp, importApp } from '../../agent/extensions/apps.ts';
import { AppMark } from '../../composer/home/AppMark.tsx';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { download } from '../../shell/files/download.ts';
import { useIntl } from '../../shell/i18n.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { useChatContext } from '../../shell/navigation/ChatContext.tsx';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { FileButton } from '../../shell/ui/FileButton.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { keepFocusInRows } from '../../shell/ui/keepFocusInRows.ts';
import { appsMessages as texts } from './appsMessages.ts';
import { AppCard, DiscoverGrid } from './DiscoverGrid.tsx';
import { isRetiredChatApp, useLocalApps } from './localApps.ts';

/** The apps that were made on this machine. `query` is in lower case. */
export function LocalApps({ query }: { query: string }) {
  const { formatMessage } = useIntl();
  // Outside a chat the id is empty, and then only the list without a session is loaded.
  const list = useLocalApps(useChatContext()?.chat.sessionId ?? '');
  const { entries: apps, reload } = list;
  const [failure, setFailure] = useState('');
  // A failed action hides a load error until it is cleared, since there is one line for both.
  const error = failure || list.error;
  // Holds names rather than a single flag because several deletions can overlap, and each should
  // block only the delete button of its own card.
  const [deleting, setDeleting] = useState<readonly string[]>([]);
  const section = useRef<HTMLElement>(null);
  // The section is rendered in every state of the list, so the ref is already set when this runs
  // after mounting.
  useEffect(() => keepFocusInRows(section.current), []);
  // Searches the title as displayed: "tea-clock" becomes "Tea Clock" and is found by "tea clock".
  // The result stays undefined until the list is loaded, which keeps "nothing found" apart from
  // "not loaded yet".
  const found = apps?.filter(({ name, description }) =>
    `${toTitleCase(name)} ${description ?? ''}`.toLocaleLowerCase().includes(query),
  );

  /** Shows why `work` failed: in its own words, or as `text`. */
  async function attempt(work: () => Promise<void>, text: string): Promise<void> {
    // Drops the message of an earlier action, so that it does not outlive a successful one.
    setFailure('');
    try {
      await work();
    } catch (reason) {
      // The error is caught here and not thrown on, so callers can start an action with `void` and
      // code after an awaited `attempt` still runs.
      setFailure(getErrorMessage(reason, text));
    }
  }

  const takeFile = (file: File) =>
    attempt(async () => {
      // The reload waits for the import; if reading or importing fails, it is skipped and the
      // error is shown.
      await importApp(await file.text());
      await reload();
    }, 'Failed to import app');

  const launch = (app: AppRecord) =>
    attempt(() => desktopBridge.launchApp(app), 'Failed to launch app');

  const save = ({ name }: AppRecord) =>
    attempt(async () => {
      // The export is awaited before the download starts, so a failed export yields a message and
      // no file. An app named "tea-clock" is saved as "tea-clock.html".
      download(new File([await exportApp(name)], `${name}.html`, { type: 'text/html' }));
    }, 'Failed to export app');

  async function askAndDelete({ name }: AppRecord): Promise<void> {
    const label = formatMessage(texts.deleteApp);
    const isSure = await showConfirmDialog({
      title: label,
      message: formatMessage(texts.deleteConfirm, { name: toTitleCase(name) }),
      confirmLabel: label,
      tone: 'danger',
      icon: 'trash',
    });
    if (!isSure) return;
    // The updater form works on the latest list; the array captured before the dialog may be out
    // of date by now.
    setDeleting((names) => [...names, name]);
    await attempt(async () => {
      // The window is closed only once the deletion has succeeded. A failure to close it is
      // ignored, because the app is already gone and the list still has to be reloaded.
      await deleteApp(name);
      await desktopBridge.closeApp(name).catch(() => undefined);
      await reload();
    }, 'Failed to delete app');
    // Reached after a failure as well, so the button can be used for another try. After a success
    // it comes behind the reload, which keeps the button blocked until then.
    setDeleting((names) => names.filter((other) => other !== name));
  }

  return (
    <section ref={section} aria-labelledby="local-apps" className="grid gap-3">
      <header className="flex items-center justify-between">
        <h2 id="local-apps" className="text-md font-semibold">
          本机应用
        </h2>
        <FileButton
          size="sm"
          variant="outline"
          accept=".html"
          chooserLabel="选择应用文件"
          onChoose={(file) => void takeFile(file)}
        >
          <Upload aria-hidden />
          {formatMessage(texts.importApp)}
        </FileButton>
      </header>
      {error && (
        <div className="flex flex-wrap items-center gap-3 text-sm">
          <ErrorLine text={formatMessage(texts.errorPrefix, { error })} />
          <Button
            size="sm"
            variant="outline"
            onClick={() => {
              // Cleared first, as an old action failure would otherwise go on covering the outcome
              // of the reload.
              setFailure('');
              void reload();
            }}
          >
            {formatMessage(texts.retry)}
          </Button>
        </div>
      )}
      {!apps && !error && (
        <output className="text-sm text-text-secondary">{formatMessage(texts.loading)}</output>
      )}
      {apps?.length === 0 && (
        <EmptyState
          icon={kindIcons.app}
          title={formatMessage(texts.noAppsTitle)}
          className="[&>div]:max-w-[44em]"
        >
          {formatMessage(texts.noAppsDescription)}
        </EmptyState>
      )}
      {apps && apps.length > 0 && found?.length === 0 && (
        <EmptyState icon={SearchX} title="未找到匹配的本机应用" />
      )}
      <DiscoverGrid>
        {found?.map((app) => (
          <LocalAppCard
            key={`${app.uri}-${app.mcpServers?.join()}`}
            app={app}
            isDeleting={deleting.includes(app.name)}
            launch={() => void launch(app)}
            save={() => void save(app)}
            askAndDelete={() => void askAndDelete(app)}
          />
        ))}
      </DiscoverGrid>
    </section>
  );
}

interface LocalAppCardProps {
  app: AppRecord;
  isDeleting: boolean;
  launch: () => void;
  save: () => void;
  askAndDelete: () => void;
}

function LocalAppCard({ app, isDeleting, launch, save, askAndDelete }: LocalAppCardProps) {
  const { formatMessage } = useIntl();
  const title = toTitleCase(app.name);
  // A retired app shows a warning and cannot be launched, but it can still be exported and, if
  // `deletable` is set, deleted.
  const isRetired = isRetiredChatApp(app);
  return (
    <AppCard
      mark={<AppMark id={app.name || app.uri} local />}
      title={title}
      note={<Badge>{formatMessage(texts.customApp)}</Badge>}
      description={app.description}
      warning={isRetired && <RetiredNote />}
      action={
        <Button size="sm" variant="outline" disabled={isRetired} onClick={launch}>
          {formatMessage(texts.launch)}
        </Button>
      }
    >
      <IconButton label={`导出${title}`} className="-ml-1.5" onClick={save}>
        <Download aria-hidden />
      </IconButton>
      {app.deletable && (
        <IconButton
          label={formatMessage(texts.deleteApp)}
          disabled={isDeleting}
          onClick={askAndDelete}
        >
          <Trash2 aria-hidden />
        </IconButton>
      )}
    </AppCard>
  );
}

function RetiredNote() {
  const { formatMessage } = useIntl();
  return (
    <p className="flex items-start gap-1.5 text-xs">
      <TriangleAlert aria-hidden className="mt-0.5 size-3.5 shrink-0 text-text-warning" />
      <span>
        <b>{formatMessage(texts.retiredChatApp)}</b> {formatMessage(texts.retiredChatAppDetail)}
      </span>
    </p>
  );
}
