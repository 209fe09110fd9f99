import { Check, ChevronDown, Folder, FolderSearch } from 'lucide-react';
import { useEffect, useState } from 'react';
import { desktopBridge } from '../agent/bridge.ts';
import { acpListRecentSessions, type SessionListItem } from '../agent/session/sessions.ts';
import { buildSidebarGroups, startingFolder } from './sidebarGroups.ts';
import { toast } from '../shell/toasts/toasts.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../shell/ui/DropdownMenu.tsx';
import { pickClass } from '../shell/ui/pickClass.ts';
import {
  dirDisplayName,
  isTaskWorkspaceDir,
  noProjectGroupId,
  normalizeDirPath,
  readSidebarState,
  type SidebarState,
  useSidebarState,
} from './sidebarState.ts';

const RECENT_SESSIONS = 50;

/** A project that a new chat can belong to. */
export interface Project {
  /** A group of the sidebar, else a folder. */
  readonly id: string;
  readonly label: string;
  /** Empty for a group without a folder that can be used. */
  readonly dir: string;
}

interface ProjectSources {
  readonly sessions: readonly SessionListItem[];
  readonly state: SidebarState;
  readonly workingDir: string;
  readonly recentDirs: readonly string[];
  readonly foldersOnly: boolean;
}

/** The groups of the sidebar, then the current folder and the ones used lately; none twice. */
export function listProjects(sources: ProjectSources): Project[] {
  const { sessions, state, workingDir, recentDirs, foldersOnly } = sources;
  const projects = new Map<string, Project>();
  const add = (key: string, project: Project) => {
    if (!projects.has(key)) projects.set(key, project);
  };
  for (const group of buildSidebarGroups(sessions, state)) {
    const { id, label } = group;
    if (!id || id === noProjectGroupId) continue;
    const dir = startingFolder(group);
    if (foldersOnly && (!dir || isTaskWorkspaceDir(dir))) continue;
    add(foldersOnly ? normalizeDirPath(dir) : id, { id, label, dir });
  }
  for (const dir of [workingDir, ...recentDirs]) {
    const id = normalizeDirPath(dir);
    if (id && !isTaskWorkspaceDir(dir)) add(id, { id, label: dirDisplayName(dir), dir });
  }
  return [...projects.values()];
}

interface ProjectPickerProps {
  groupId: string;
  workingDir: string;
  disabled?: boolean;
  /** Offers only folders, for what needs one, such as a schedule. */
  foldersOnly?: boolean;
  /** Both are empty for no project. */
  onChoose: (dir: string, groupId: string) => void;
}

/** Says in which project a new chat will run. */
export function ProjectPicker({
  groupId,
  workingDir,
  disabled,
  foldersOnly = false,
  onChoose,
}: ProjectPickerProps) {
  const { groupNames } = useSidebarState();
  const [isChoosing, setChoosing] = useState(false);
  const none = foldersOnly ? '选择项目文件夹' : '无项目';
  const name = Object.hasOwn(groupNames, groupId) && groupNames[groupId];
  const label = groupId ? name || dirDisplayName(workingDir) : none;

  async function chooseFolder(): Promise<void> {
    setChoosing(true);
    try {
      const { canceled, filePaths } = await desktopBridge.directoryChooser();
      const path = filePaths[0];
      if (canceled || !path) return;
      onChoose(path, normalizeDirPath(path));
      void desktopBridge.addRecentDir(path);
    } catch (error) {
      console.error('Failed to choose a folder:', error);
      toast.error('无法选择文件夹，请重试');
    } finally {
      setChoosing(false);
    }
  }

  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        title={groupId ? workingDir || label : none}
        disabled={disabled || isChoosing}
        className={pickClass}
      >
        <Folder aria-hidden strokeWidth={2} className="size-3.5 shrink-0" />
        <span className="max-w-52 truncate">{label}</span>
        <ChevronDown aria-hidden strokeWidth={2} className="size-3 shrink-0" />
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" align="start" aria-label="项目与分组" className="w-72">
        <DropdownMenuItem onClick={() => onChoose('', '')}>
          <span className="flex-1">无项目</span>
          {!groupId && <Check aria-hidden />}
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <Projects
          workingDir={workingDir}
          foldersOnly={foldersOnly}
          isCurrent={({ id, dir }) =>
            foldersOnly ? normalizeDirPath(dir) === normalizeDirPath(workingDir) : id === groupId
          }
          choose={({ id, dir }) => onChoose(dir, id)}
        />
        <DropdownMenuItem onClick={() => void chooseFolder()}>
          <FolderSearch aria-hidden />
          选择本地文件夹
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface ProjectsProps {
  workingDir: string;
  foldersOnly: boolean;
  isCurrent: (project: Project) => boolean;
  choose: (project: Project) => void;
}

/** The menu builds and reads this anew each time it opens. */
function Projects({ workingDir, foldersOnly, isCurrent, choose }: ProjectsProps) {
  const [projects, setProjects] = useState<readonly Project[]>([]);
  useEffect(() => {
    let isShown = true;
    void Promise.all([
      acpListRecentSessions(RECENT_SESSIONS).catch(() => []),
      desktopBridge.listRecentDirs().catch(() => []),
    ]).then(([sessions, recentDirs]) => {
      const state = readSidebarState();
      if (isShown)
        setProjects(listProjects({ sessions, state, workingDir, recentDirs, foldersOnly }));
    });
    return () => {
      isShown = false;
    };
  }, [workingDir, foldersOnly]);
  if (projects.length === 0) return null;
  return (
    <>
      {projects.map((project) => (
        <DropdownMenuItem key={project.id} title={project.dir} onClick={() => choose(project)}>
          <Folder aria-hidden />
          <span className="min-w-0 flex-1">
            <span className="block truncate">{project.label}</span>
            {project.dir && (
              <span className="block truncate text-xs text-text-tertiary">{project.dir}</span>
            )}
          </span>
          {isCurrent(project) && <Check aria-hidden />}
        </DropdownMenuItem>
      ))}
      <DropdownMenuSeparator />
    </>
  );
}
