import { BookText, CircleAlert, Plus, Search, Upload } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import type { SourceRecord } from '../../agent/records/sources.ts';
import { listSkillSources } from '../../composer/skills/skillSources.ts';
import { createListHook } from '../../lib/createListHook.ts';
import { getDefaultWorkingDir } from '../../shell/config/workingDir.ts';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { download } from '../../shell/files/download.ts';
import { SearchView } from '../../shell/find/SearchView.tsx';
import { useIntl } from '../../shell/i18n.ts';
import { toast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { FileButton } from '../../shell/ui/FileButton.tsx';
import { keepFocusInRows } from '../../shell/ui/keepFocusInRows.ts';
import { Skeleton } from '../../shell/ui/Skeleton.tsx';
import { NewSkillDialog } from './NewSkillDialog.tsx';
import {
  deleteSkill,
  describeSkill,
  exportSkill,
  findSkillDocuments,
  importSkill,
} from './skillDocuments.ts';
import { SkillRow } from './SkillRow.tsx';
import { skillsMessages as texts } from './skillsMessages.ts';

const useSkills = createListHook(listSkillSources, (error) => {
  console.error('Failed to load skills:', error);
  return getErrorMessage(error, 'Failed to load skills');
});

/** The skills that the agent reads from files. */
export function SkillDocuments() {
  const { formatMessage } = useIntl();
  const { entries: skills, error, reload } = useSkills(getDefaultWorkingDir());
  const [search, setSearch] = useState('');
  const [isCreating, setCreating] = useState(false);

  /** Tells the user when it fails; the list is read again in any case. */
  async function change(work: () => Promise<string>): Promise<void> {
    try {
      toast.success(await work());
    } catch (error) {
      toast.error(getErrorMessage(error));
    }
    await reload();
  }

  const takeFile = (file: File) =>
    change(async () => {
      await importSkill(await file.text());
      return '技能已导入';
    });

  async function save(skill: SourceRecord): Promise<void> {
    try {
      download(await exportSkill(skill));
    } catch (error) {
      toast.error(getErrorMessage(error));
    }
  }

  async function askAndDelete(skill: SourceRecord): Promise<void> {
    const { title } = describeSkill(skill);
    const isSure = await showConfirmDialog({
      title: `删除技能“${title}”？`,
      message: '它的文件夹会从本机移除，无法恢复。',
      detail: skill.path,
      tone: 'danger',
      icon: 'trash',
      confirmLabel: '删除',
    });
    if (!isSure) return;
    await change(async () => {
      await deleteSkill(skill);
      return '技能已删除';
    });
  }

  return (
    <section aria-label="已安装的技能文档" className="grid gap-3">
      <header className="flex flex-wrap items-center gap-2">
        <h2 className="mr-auto text-md font-semibold">已安装的技能文档</h2>
        <FileButton
          size="sm"
          variant="outline"
          accept=".json"
          chooserLabel="选择技能文件"
          onChoose={(file) => void takeFile(file)}
        >
          <Upload aria-hidden />
          导入技能
        </FileButton>
        <Button size="sm" variant="outline" onClick={() => setCreating(true)}>
          <Plus aria-hidden />
          {formatMessage(texts.addSkill)}
        </Button>
      </header>
      <SearchView
        placeholder={formatMessage(texts.searchSkillsPlaceholder)}
        showCaseSensitive={false}
        showNavigation={false}
        highlightMatches={false}
        onSearch={setSearch}
      >
        <SkillDocumentList
          skills={skills}
          error={error}
          search={search}
          retry={() => void reload()}
          onExport={(skill) => void save(skill)}
          onDelete={(skill) => void askAndDelete(skill)}
        />
      </SearchView>
      {isCreating && (
        <NewSkillDialog
          onClose={(wasCreated) => {
            setCreating(false);
            if (wasCreated) void reload();
          }}
        />
      )}
    </section>
  );
}

interface SkillDocumentListProps {
  /** Undefined until they could be read. */
  skills: readonly SourceRecord[] | undefined;
  error: string;
  search: string;
  retry: () => void;
  onExport: (skill: SourceRecord) => void;
  onDelete: (skill: SourceRecord) => void;
}

function SkillDocumentList({ skills, error, search, retry, ...actions }: SkillDocumentListProps) {
  const { formatMessage } = useIntl();
  const rows = useRef<HTMLUListElement>(null);
  const found = findSkillDocuments(skills ?? [], search);
  const hasRows = found.length > 0;
  useEffect(() => (hasRows ? keepFocusInRows(rows.current) : undefined), [hasRows]);

  if (error) {
    return (
      <EmptyState
        icon={CircleAlert}
        title={formatMessage(texts.errorLoadingSkills)}
        actions={
          <Button size="sm" variant="outline" onClick={retry}>
            {formatMessage(texts.tryAgain)}
          </Button>
        }
      >
        <span role="alert" className="wrap-anywhere">
          {error}
        </span>
      </EmptyState>
    );
  }
  if (!skills) return <SkillCardSkeleton />;
  if (skills.length === 0) {
    return (
      <EmptyState icon={BookText} title={formatMessage(texts.noSkillsInstalled)}>
        {formatMessage(texts.noSkillsDescription)}
      </EmptyState>
    );
  }
  if (!hasRows) {
    return (
      <EmptyState icon={Search} title={formatMessage(texts.noMatchingSkills)}>
        {formatMessage(texts.adjustSearchTerms)}
      </EmptyState>
    );
  }
  return (
    <ul ref={rows} className="grid gap-2">
      {found.map((skill) => (
        <SkillRow key={skill.path} skill={skill} {...actions} />
      ))}
    </ul>
  );
}

function SkillCardSkeleton() {
  return (
    <div className="grid gap-2">
      {[0, 1, 2].map((row) => (
        <div key={row} className="grid gap-2.5 rounded-lg border px-4 py-4">
          <Skeleton className="w-3/4" />
          <Skeleton />
        </div>
      ))}
    </div>
  );
}
