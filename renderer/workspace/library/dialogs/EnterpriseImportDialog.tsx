/*
 * Lets the user check and edit the text taken from a file, choose a project and import the text
 * there. Opening the dialog starts two jobs side by side, reading the file and finding writable
 * projects, and the form appears only when both succeed. A submit sends the edited text through
 * importOnce and passes the new document's place to done. The error state is shared by loading and
 * importing, and an overlong text takes its place in the display.
 */
import { useEffect, useState } from 'react';
import { cutText } from '../../../../shared/cutText.ts';
import { knowledgeTextLimit, readEnterpriseListing } from '../../../../shared/enterprise.ts';
import { coreErrorText } from '../../../agent/bridge.ts';
import { closeLibraryForm, useLibraryEdits } from '../../../shell/navigation/unsavedEdits.ts';
import { Field } from '../../../shell/ui/Field.tsx';
import { LongTextField } from '../../../shell/ui/LongTextField.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import { Spinner } from '../../../shell/ui/Spinner.tsx';
import { LONGEST_TITLE } from '../../../team/enterprise/files/knowledgeFile.ts';
import { importOnce } from '../../../team/enterprise/importOnce.ts';
import type { KnowledgeSelection } from '../../../team/enterprise/knowledgeScreen.ts';
import { fileTitle } from '../../../team/enterprise/utf8File.ts';
import { scopedWorkbenchRequest, type TeamScope } from '../../../team/teamScope.ts';
import { PlainName } from '../PlainName.tsx';
import { readImportableText } from './importableText.ts';
import { FormDialog } from '../../../shell/ui/FormDialog.tsx';

/** A project that takes documents. */
interface ImportTarget {
  readonly team: string;
  readonly project: string;
  readonly name: string;
}

/**
 * Keeps teams where the user is more than a reader and, if a team id is given, only that team. A
 * team without projects adds no target, so the result can be empty even for someone who may write.
 */
async function findTargets(scope: TeamScope, teamId: string | undefined): Promise<ImportTarget[]> {
  const answer = await scopedWorkbenchRequest(scope, 'enterprise', 'list');
  return readEnterpriseListing(answer)
    .teams.filter(({ id, role }) => role !== 'reader' && (!teamId || id === teamId))
    .flatMap((team) =>
      team.projects.map(({ id, name }) => ({
        team: team.id,
        project: id,
        name: `${team.name} / ${name}`,
      })),
    );
}

interface EnterpriseImportDialogProps {
  file: File;
  scope: TeamScope;
  /** Restricts the targets to one team. */
  teamId: string | undefined;
  close: () => void;
  done: (document: KnowledgeSelection) => void;
}

/** Copies the text of a file into the knowledge of an enterprise. */
export function EnterpriseImportDialog({
  file,
  scope,
  teamId,
  close,
  done,
}: EnterpriseImportDialogProps) {
  // Undefined until loading has finished; an empty array shows the note that no project can be
  // written to.
  const [targets, setTargets] = useState<readonly ImportTarget[]>();
  const [project, setProject] = useState<string | null>(null);
  // The text as it was read, kept unchanged to tell whether the user has edited it.
  const [extracted, setExtracted] = useState('');
  const [text, setText] = useState('');
  const [error, setError] = useState('');
  const [isImporting, setImporting] = useState(false);
  useEffect(() => {
    let isWanted = true;
    // One failure rejects the pair, so an unreadable file and a failed listing both leave the
    // targets undefined and show only an error.
    Promise.all([readImportableText(file), findTargets(scope, teamId)]).then(
      ([content, found]) => {
        // A result for an earlier file, scope or team is ignored, as it would replace the text and
        // targets of the current one.
        if (!isWanted) return;
        setExtracted(content);
        setText(content);
        setTargets(found);
        // A single project is chosen beforehand. With none or several the choice stays null, and
        // submitting is barred until the user picks one.
        setProject((found.length === 1 && found[0]?.project) || null);
      },
      (failure: unknown) =>
        isWanted && setError(coreErrorText(failure) || '无法读取文件或知识库。'),
    );
    return () => {
      isWanted = false;
    };
  }, [file, scope, teamId]);

  // Compares with the extracted text, so undoing an edit by hand makes the form count as unchanged
  // again.
  useLibraryEdits(text !== extracted);
  // The select yields only the project id; this finds the team that belongs to it. A null choice
  // finds nothing.
  const target = targets?.find((known) => known.project === project);
  // Measured before trimming, so blank space at the ends counts towards the limit although it is
  // not sent.
  const isTooLong = text.length > knowledgeTextLimit;
  async function importText({ team, project: projectId }: ImportTarget) {
    setImporting(true);
    setError('');
    try {
      // Binds the scope and the enterprise service, leaving importOnce to name just the operation
      // and its parameters.
      const ask = (operation: string, parameters?: object) =>
        scopedWorkbenchRequest(scope, 'enterprise', operation, parameters);
      // The title is derived from the file name and cut to the longest allowed, while the source
      // keeps the full name.
      const documentId = await importOnce(ask, {
        projectId,
        title: cutText(fileTitle(file.name), LONGEST_TITLE),
        source: file.name,
        text: text.trim(),
      });
      // The form is still busy here, as only a failure resets it. The caller is expected to take
      // the dialog away.
      done({ team, project: projectId, documentId });
    } catch (failure) {
      // The text and the chosen project are left alone, so the user can try again at once.
      setError(coreErrorText(failure) || '导入失败，请稍后重试。');
      setImporting(false);
    }
  }
  return (
    <FormDialog
      title="加入企业知识库"
      description={
        <>
          将「<PlainName>{file.name}</PlainName>
          」的当前正文导入所选知识库，供有权限的成员检索。原文件后续修改需要重新导入。
        </>
      }
      busy={isImporting}
      error={isTooLong ? '正文超过 24,000 字，请先精简或拆分。' : error}
      submitLabel={isImporting ? '正在导入…' : '确认导入'}
      canSubmit={target !== undefined && text.trim() !== '' && !isTooLong}
      submit={() => target && void importText(target)}
      close={() => void closeLibraryForm(close)}
    >
      {!targets && !error && (
        <output className="flex items-center gap-2 py-6 text-text-secondary">
          <Spinner />
          正在提取正文…
        </output>
      )}
      {targets?.length === 0 && (
        <p className="text-text-secondary">暂无可写的知识库，请先创建项目或联系管理员。</p>
      )}
      {targets && targets.length > 0 && (
        <>
          <Field label="目标知识库">
            <Select
              placeholder="请选择目标知识库"
              options={targets.map(({ project: value, name }) => ({ value, label: name }))}
              value={project}
              disabled={isImporting}
              onValueChange={setProject}
            />
          </Field>
          <LongTextField
            label="导入正文"
            rows={9}
            disabled={isImporting}
            aria-invalid={isTooLong}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
        </>
      )}
    </FormDialog>
  );
}
