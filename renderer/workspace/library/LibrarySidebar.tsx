/*
 * Draws the directory beside the library: recent and local files, the user's own files, team
 * spaces, online document services and, at the foot, the storage in use. It keeps no library state
 * itself; it reads the section, destination, snapshot and busy flag from the library's store and
 * hands clicks back to the library or its actions. The one thing held here is whether each group
 * is folded.
 */
import {
  ChevronDown,
  ChevronRight,
  Clock,
  Cloud,
  CloudUpload,
  HardDrive,
  type LucideIcon,
  PanelLeftClose,
  RotateCw,
  Search,
} from 'lucide-react';
import { type ComponentProps, type ReactNode, useId, useState } from 'react';
import { cloudDocServices } from '../../../shared/cloudDocs.ts';
import type { CloudDocProvider } from '../../../shared/embeddedViews.ts';
import type { LibraryFile } from '../../../shared/library.ts';
import { FileName } from '../../shell/files/FileName.tsx';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { CloudDocIcon } from '../../shell/files/CloudDocIcon.tsx';
import { kindIcons } from '../../shell/kindIcons.ts';
import { formatBytes } from '../../shell/texts/formats.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { ScrollArea } from '../../shell/ui/ScrollArea.tsx';
import type { Library } from './library.ts';
import { chooseTeam, openItem } from './libraryActions.ts';
import { LibraryFileIcon } from './LibraryFileIcon.tsx';
import { isBusy } from './libraryState.ts';

/**
 * How many cloud files are listed under 我的资料. They are the first ones in the order of the
 * snapshot: of seven files, the first five are shown and the other two are reached through 全部云资料.
 */
const SHORTCUTS = 5;
/**
 * The order here is the order on screen. The type does not demand completeness, so a provider
 * added to CloudDocProvider gets no row until it is listed here too.
 */
const providers: readonly CloudDocProvider[] = ['tencent', 'feishu', 'wps'];

/**
 * Takes the props of a plain button, so callers can pass aria-pressed, disabled or title straight
 * through.
 */
interface RowProps extends ComponentProps<'button'> {
  icon: ReactNode;
}

/**
 * A text child is wrapped so that it is cut off with an ellipsis in the narrow column; any other
 * child, such as FileName, must handle its own overflow. The background of the current row comes
 * from aria-pressed, so what is seen and what is announced cannot differ. Since rest is spread
 * last, it must not carry a className, which is why that is taken out and merged first.
 */
const Row = ({ icon, className, children, ...rest }: RowProps) => (
  <button
    type="button"
    className={classes(
      'flex h-[30px] w-full min-w-0 shrink-0 items-center gap-2 rounded-md px-2 text-left text-sm text-text-primary hover:bg-background-secondary disabled:opacity-50',
      'aria-pressed:bg-background-tertiary',
      className,
    )}
    {...rest}
  >
    <span className="grid size-5 shrink-0 place-items-center [&>svg]:size-4">{icon}</span>
    {typeof children === 'string' ? <span className="truncate">{children}</span> : children}
  </button>
);

/**
 * Hidden from assistive technology because the text of the row already names it.
 */
const icon = (Icon: LucideIcon) => (
  <Icon aria-hidden strokeWidth={1.75} className="text-text-secondary" />
);

interface GroupProps {
  /**
   * Serves as the label of the button that folds the group.
   */
  title: string;
  /** Stands at the end of the head. */
  action?: ReactNode;
  children: ReactNode;
}

/**
 * The action stands beside the folding button and not inside it, because a button may not contain
 * another one, and a click on the action must not fold the group.
 */
function Group({ title, action, children }: GroupProps) {
  // Each group starts open and folds on its own; the choice is lost when the sidebar is unmounted.
  const [isOpen, setOpen] = useState(true);
  // Connects the button to its list through aria-controls. The list is hidden and not removed when
  // folded, so this id always has an element and the rows keep their state.
  const listId = useId();
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <section className="mt-3">
      <div className="flex h-7 items-center pr-1">
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={listId}
          className="flex h-6 min-w-0 flex-1 items-center gap-1 rounded-sm px-2 text-xs text-text-tertiary hover:text-text-primary"
          onClick={() => setOpen(!isOpen)}
        >
          <Chevron aria-hidden className="size-3" />
          {title}
        </button>
        {action}
      </div>
      <div id={listId} hidden={!isOpen}>
        {children}
      </div>
    </section>
  );
}

/**
 * Shows usage once there is a snapshot. Until then its place is taken by a button that loads
 * again, disabled and worded as loading while the library is busy.
 */
function Storage({ library }: { library: Library }) {
  const snapshot = useStore(library.state, (state) => state.snapshot);
  const busy = useStore(library.state, isBusy);
  if (!snapshot) {
    return (
      <Button size="sm" variant="ghost" className="w-full" disabled={busy} onClick={library.reload}>
        {busy ? '正在加载…' : '重新获取云空间'}
      </Button>
    );
  }
  const { usedBytes, quotaBytes } = snapshot;
  // A quota of 0 gives 0 instead of a division by zero, and usage above the quota stops at 100 so
  // that the bar does not outgrow its track. For example, 25 of 100 bytes give 25, and 150 of 100
  // give 100. The value feeds both the meter, which only screen readers get, and the bar, which is
  // hidden from them.
  const percent = quotaBytes ? Math.min(100, (100 * usedBytes) / quotaBytes) : 0;
  return (
    <div className="grid gap-1.5 text-xs text-text-secondary tabular-nums">
      已使用 {formatBytes(usedBytes)} / {formatBytes(quotaBytes)}
      <meter
        className="sr-only"
        aria-label={library.team ? '团队云空间' : '个人云空间'}
        max={100}
        value={percent}
      />
      <div aria-hidden className="h-1 overflow-hidden rounded-full bg-background-tertiary">
        <div className="h-full rounded-full bg-text-secondary" style={{ width: `${percent}%` }} />
      </div>
    </div>
  );
}

interface LibrarySidebarProps {
  library: Library;
  /** Opens the file picker. */
  upload: () => void;
}

/** The directory of the library: all places where files and documents are. */
export function LibrarySidebar({ library, upload }: LibrarySidebarProps) {
  // Section and destination are separate: the section says which list of files is meant, the
  // destination whether files, the enterprise knowledge or a provider fill the page. A file row is
  // therefore marked only when both fit.
  const section = useStore(library.state, (state) => state.section);
  const destination = useStore(library.state, (state) => state.destination);
  const snapshot = useStore(library.state, (state) => state.snapshot);
  const busy = useStore(library.state, isBusy);
  // With a team, the snapshot is not the user's own, so the upload button and the file shortcuts
  // under 我的资料 are left out. For the section 我的资料, the team then marks 团队资料 instead of 全部云资料.
  const { team } = library;
  const isAtFiles = destination.kind === 'files';
  // Also takes the search and reload buttons out of the header, leaving only the one that folds
  // the directory.
  const isAtEnterprise = destination.kind === 'enterprise';
  const open = (file: LibraryFile) => openItem(library, file);
  return (
    <aside
      aria-label="资料库目录"
      className="flex w-[200px] shrink-0 flex-col border-r pt-12 min-[1200px]:w-[220px]"
    >
      <header className="flex h-9 shrink-0 items-center gap-0.5 pr-2 pl-4">
        <b className="mr-auto truncate text-sm">资料库</b>
        {!isAtEnterprise && (
          <>
            <IconButton size="sm" label="搜索资料" onClick={library.toggleSearch}>
              <Search aria-hidden />
            </IconButton>
            <IconButton size="sm" label="刷新资料" disabled={busy} onClick={library.reload}>
              <RotateCw aria-hidden />
            </IconButton>
          </>
        )}
        <IconButton size="sm" label="收起目录" onClick={library.toggleDirectory}>
          <PanelLeftClose aria-hidden />
        </IconButton>
      </header>
      <ScrollArea className="min-h-0 flex-1" paddingX={2} paddingY={1}>
        <Row
          icon={icon(Clock)}
          aria-pressed={isAtFiles && section === '最近'}
          onClick={() => library.goTo('最近')}
        >
          最近
        </Row>
        <Row
          icon={icon(HardDrive)}
          aria-pressed={isAtFiles && section === '本地产物'}
          onClick={() => library.goTo('本地产物')}
        >
          本地产物
        </Row>
        <Group
          title="我的资料"
          action={
            !team && (
              <IconButton
                size="sm"
                label="上传文件"
                aria-label="上传文件到我的资料"
                disabled={busy}
                onClick={upload}
              >
                <CloudUpload aria-hidden />
              </IconButton>
            )
          }
        >
          <Row
            icon={icon(Cloud)}
            aria-pressed={isAtFiles && !team && section === '我的资料'}
            onClick={() => library.goTo('我的资料')}
          >
            全部云资料
          </Row>
          {!team &&
            snapshot?.files.slice(0, SHORTCUTS).map((file) => (
              <Row
                key={file.id}
                icon={<LibraryFileIcon name={file.name} />}
                aria-label={file.name}
                title={file.name}
                className="text-text-secondary"
                disabled={busy}
                onClick={() => open(file)}
              >
                <FileName name={file.name} />
              </Row>
            ))}
        </Group>
        <Group title="团队空间">
          {snapshot?.teamLibraries && (
            <Row
              icon={icon(kindIcons.team)}
              aria-pressed={isAtFiles && team !== undefined}
              disabled={busy}
              onClick={() => void chooseTeam(library, false)}
            >
              团队资料
            </Row>
          )}
          <Row
            icon={icon(kindIcons.knowledge)}
            aria-pressed={isAtEnterprise}
            onClick={() => library.openEnterprise()}
          >
            企业知识库
          </Row>
        </Group>
        <Group title="在线文档">
          {providers.map((provider) => (
            <Row
              key={provider}
              icon={<CloudDocIcon provider={provider} />}
              title={cloudDocServices[provider].hint}
              aria-pressed={destination.kind === 'provider' && destination.provider === provider}
              onClick={() => library.openProvider(provider)}
            >
              {cloudDocServices[provider].name}
            </Row>
          ))}
        </Group>
      </ScrollArea>
      <footer className="shrink-0 border-t px-4 py-3">
        <Storage library={library} />
      </footer>
    </aside>
  );
}
