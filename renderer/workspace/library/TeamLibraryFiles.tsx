/*
 * Lists the documents shared with the user across teams in one table. On mount, and when the user
 * name changes, the listing is fetched and its tree of teams and projects is flattened into rows
 * that remember where they came from. Search text and file type then narrow these rows in memory
 * without another request. Clicking a name hands the row's team, project and document ids to
 * openProject.
 */
import { SearchX } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { type EnterpriseDocument, readEnterpriseListing } from '../../../shared/enterprise.ts';
import { coreErrorText } from '../../agent/bridge.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';
import type { KnowledgeSelection } from '../../team/enterprise/knowledgeScreen.ts';
import { columns, ownerCell, placeCell, timeCell } from './columns.ts';
import { LibraryFileIcon } from './LibraryFileIcon.tsx';
import { libraryFileType, type LibraryTypeFilter } from './libraryItems.ts';
import { LibraryNote } from './LibraryNote.tsx';
import { formatLibraryTime } from './libraryTimes.ts';
import { LongTable, LongTableName, LongTableRow } from '../../shell/ui/LongTable.tsx';

/**
 * A document with the ids needed to open it and a readable location, none of which it carries in
 * the nested listing.
 */
interface SharedDocument extends EnterpriseDocument {
  readonly team: string;
  readonly project: string;
  readonly location: string;
}

/**
 * Flattens teams, then projects, then documents, keeping their order. Projects without documents
 * leave no row.
 */
async function fetchSharedDocuments(username: string): Promise<SharedDocument[]> {
  const answer = await createWorkbenchRequester(username, 'enterprise')('list');
  return readEnterpriseListing(answer).teams.flatMap((team) =>
    team.projects.flatMap((project) =>
      project.documents.map((document) => ({
        ...document,
        team: team.id,
        project: project.id,
        location: `${team.name} / ${project.name}`,
      })),
    ),
  );
}

interface TeamLibraryFilesProps {
  username: string;
  query: string;
  kind: LibraryTypeFilter;
  openProject: (document: KnowledgeSelection) => void;
}

/** The documents of all enterprises whose knowledge the user may read. */
export function TeamLibraryFiles({ username, query, kind, openProject }: TeamLibraryFilesProps) {
  // Undefined means still loading, while an empty array means that nothing is shared; the two get
  // different notes below.
  const [documents, setDocuments] = useState<readonly SharedDocument[]>();
  const [error, setError] = useState('');
  useEffect(() => {
    // Cleared by the cleanup, so an answer arriving after unmounting or for an earlier user name
    // is dropped and cannot overwrite newer rows.
    let isWanted = true;
    fetchSharedDocuments(username).then(
      (found) => isWanted && setDocuments(found),
      (failure: unknown) => isWanted && setError(coreErrorText(failure) || '团队资料暂时无法读取'),
    );
    return () => {
      isWanted = false;
    };
  }, [username]);
  // Both tests must hold. The type comes from the source name, or from the title if the source is
  // empty. The term is trimmed and compared in lower case, so " Plan " finds "plan.docx"; a blank
  // query matches each document, because every text includes the empty one. Title, source and
  // location are joined by spaces, so a term may also match a team or project name.
  const shown = useMemo(() => {
    const term = query.trim().toLowerCase();
    return (documents ?? []).filter(
      ({ title, source, location }) =>
        (kind === '全部类型' || libraryFileType(source || title) === kind) &&
        `${title} ${source} ${location}`.toLowerCase().includes(term),
    );
  }, [documents, query, kind]);
  // The order matters: failure first, then loading, then nothing shared, and last nothing
  // matching. Past these lines there is at least one row to draw.
  if (error) return <ErrorLine text={error} />;
  if (!documents) return <LibraryNote>正在读取团队资料…</LibraryNote>;
  if (documents.length === 0)
    return <LibraryNote icon={kindIcons.team}>暂无与你共享的企业知识库资料。</LibraryNote>;
  if (shown.length === 0) return <LibraryNote icon={SearchX}>未找到匹配的资料</LibraryNote>;

  // The table asks for rows by index into the filtered list. An index beyond its end gives null
  // instead of failing on a missing document.
  function drawRow(place: number) {
    const document = shown[place];
    if (!document) return null;
    const { id, title, source, location, team, project, uploadedBy, uploadedAt } = document;
    return (
      <LongTableRow key={id} columns={columns} place={place}>
        <LongTableName
          title={`打开企业知识库 · ${location} · ${title}`}
          onClick={() => openProject({ team, project, documentId: id })}
        >
          <LibraryFileIcon name={source || title} />
          <span className="truncate">{title}</span>
        </LongTableName>
        <td className={ownerCell}>{uploadedBy || '—'}</td>
        <td className={placeCell}>{location}</td>
        <td className={timeCell}>{formatLibraryTime(uploadedAt)}</td>
      </LongTableRow>
    );
  }
  return (
    <LongTable columns={columns} count={shown.length} drawRow={drawRow}>
      <th>名称</th>
      <th className={ownerCell}>上传人</th>
      <th className={placeCell}>企业 / 项目</th>
      <th className={timeCell}>上传时间</th>
    </LongTable>
  );
}
