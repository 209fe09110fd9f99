/*
 * Lists the skills found for the default working directory, with a search field above them.
 * `SkillDocuments` holds the loaded skills and the search text, and `SkillDocumentList` filters
 * them and picks what to show: an error, a placeholder, one of two empty states or the rows. The
 * search runs over what is already loaded, so typing doesn't read the files again.
 */
import { CircleAlert, Search } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import type { SourceRecord } from '../../agent/records/sources.ts';
import { listSkillSources } from '../../composer/skills/skillSources.ts';
import { createListHook } from '../../lib/createListHook.ts';
import { explainSystemErrors } from '../../shell/failures/systemErrors.ts';
import { getDefaultWorkingDir } from '../../shell/config/workingDir.ts';
import { SearchView } from '../../shell/find/SearchView.tsx';
import { useIntl } from '../../shell/i18n.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { keepFocusInRows } from '../../shell/ui/keepFocusInRows.ts';
import { Skeleton } from '../../shell/ui/Skeleton.tsx';
import { findSkillDocuments } from './skillDocuments.ts';
import { SkillRow } from './SkillRow.tsx';
import { skillsMessages as texts } from './skillsMessages.ts';

/**
 * The second function turns a failure into the text that `error` holds, and logs the original,
 * which the text may not show in full.
 */
const useSkills = createListHook(listSkillSources, (error) => {
  console.error('Failed to load skills:', error);
  return getErrorMessage(error, 'Failed to load skills');
});

/** The skills that the agent reads from files. */
export function SkillDocuments() {
  const { formatMessage } = useIntl();
  const { entries: skills, error, reload } = useSkills(getDefaultWorkingDir());
  const [search, setSearch] = useState('');

  return (
    <section aria-label="已安装的技能文档" className="grid gap-3">
      <h2 className="text-md font-semibold">已安装的技能文档</h2>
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
        />
      </SearchView>
    </section>
  );
}

interface SkillDocumentListProps {
  /** Undefined until they could be read. */
  skills: readonly SourceRecord[] | undefined;
  /**
   * Any text here takes the place of the list, even when `skills` is set.
   */
  error: string;
  search: string;
  retry: () => void;
}

function SkillDocumentList({ skills, error, search, retry }: SkillDocumentListProps) {
  const { formatMessage } = useIntl();
  const rows = useRef<HTMLUListElement>(null);
  // Runs before the early returns, because the hooks below must be called in each render; hence
  // the empty list while `skills` is undefined.
  const found = findSkillDocuments(skills ?? [], search);
  const hasRows = found.length > 0;
  // The list element is there just while there are rows. When a search finds nothing and the next
  // one finds something, the element is a new one, so the focus handling has to be attached anew.
  // It depends on `hasRows` and not on `found`, so it isn't redone for each letter typed.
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
          {explainSystemErrors(error)}
        </span>
      </EmptyState>
    );
  }
  // Has to come before the test of the length, which would throw on undefined.
  if (!skills) return <SkillCardSkeleton />;
  // Looks at all skills and not at `found`: nothing installed is a different message from nothing
  // matching the search, which follows.
  if (skills.length === 0) {
    return (
      <EmptyState icon={kindIcons.skill} title={formatMessage(texts.noSkillsInstalled)}>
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
        <SkillRow key={skill.path} skill={skill} />
      ))}
    </ul>
  );
}

/**
 * Three blank cards that hold the place of the rows until the skills are read.
 */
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
