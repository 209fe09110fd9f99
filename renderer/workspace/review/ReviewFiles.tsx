import { type ReactNode, useState } from 'react';
import { redactPath } from '../../../shared/secretPatterns.ts';
import type { ChangedFileEntry } from '../../agent/activity/turnFileChanges.ts';
import { baseName } from '../../agent/paths.ts';
import { FileName } from '../../shell/files/FileName.tsx';
import { FileTypeIcon } from '../../shell/files/FileTypeIcon.tsx';
import { SearchField } from '../../shell/ui/SearchField.tsx';
import { ChangeCounts } from './ChangeCounts.tsx';
import { ProjectFileTree } from './ProjectFileTree.tsx';
import { FoldArrow, TreeRow } from './TreeRow.tsx';

function Section({ title, children }: { title: string; children: ReactNode }) {
  const [isOpen, setOpen] = useState(true);
  return (
    <section aria-label={title}>
      <TreeRow
        aria-expanded={isOpen}
        className="text-xs text-text-tertiary"
        onClick={() => setOpen(!isOpen)}
      >
        <FoldArrow isOpen={isOpen} />
        {title}
      </TreeRow>
      <div hidden={!isOpen}>{children}</div>
    </section>
  );
}

interface ReviewFilesProps {
  root: string;
  /** Changes when the agent may have made or deleted files. */
  revision: unknown;
  files: readonly ChangedFileEntry[];
  expanded: ChangedFileEntry | undefined;
  filter: string;
  setFilter: (filter: string) => void;
  reveal: (file: ChangedFileEntry) => void;
  open: (path: string) => void;
}

/** The files stand beside the changes, or below them where the panel is too narrow for both. */
export function ReviewFiles({
  root,
  revision,
  files,
  expanded,
  filter,
  setFilter,
  reveal,
  open,
}: ReviewFilesProps) {
  return (
    <nav
      aria-label="文件树"
      className="flex h-[38%] shrink-0 flex-col border-t @xl:h-auto @xl:w-52 @xl:border-t-0"
    >
      <div className="px-3 pt-2 pb-1 @xl:pt-px @xl:pl-1.5">
        <SearchField
          placeholder="筛选文件"
          className="w-full"
          value={filter}
          onChange={setFilter}
        />
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-1.5 pb-2 @xl:pl-0">
        <Section title="已更改的文件">
          {files.map((file) => {
            const shown = redactPath(file.path);
            return (
              <TreeRow
                key={file.path}
                title={shown}
                aria-label={baseName(shown)}
                aria-current={file === expanded}
                className="pl-6.5"
                onClick={() => reveal(file)}
              >
                <FileTypeIcon name={shown} className="size-4" />
                <span className="min-w-0 flex-1 overflow-hidden">
                  <FileName name={baseName(shown)} />
                </span>
                <ChangeCounts files={[file]} />
              </TreeRow>
            );
          })}
        </Section>
        <Section title="项目文件">
          <ProjectFileTree root={root} open={open} filter={filter} revision={revision} />
        </Section>
      </div>
    </nav>
  );
}
