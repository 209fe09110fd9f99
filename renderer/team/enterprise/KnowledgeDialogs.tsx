/*
 * Shows the one dialog that the screen's state names: creating an enterprise, creating a project,
 * or importing a report. The two creations share a form whose submit runs as the screen's
 * exclusive task and ends in `screen.create`. The report panel gets the current destination
 * instead, and closing it goes through `closeLibraryForm`, whereas a creation closes at once.
 */
import { useRef } from 'react';
import { useStore } from '../../lib/store.ts';
import { closeLibraryForm } from '../../shell/navigation/unsavedEdits.ts';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { KnowledgeForm } from './KnowledgeForm.tsx';
import {
  currentTeam,
  destinationIn,
  isLocked,
  type KnowledgeScreen,
  placeOf,
} from './knowledgeScreen.ts';
import type { ReportStarter } from './reports/reportDraft.ts';
import { ReportImportPanel } from './reports/ReportImportPanel.tsx';

const texts = {
  team: { title: '创建企业', label: '企业名称', action: '创建企业' },
  project: { title: '新建项目', label: '项目名称', action: '创建项目' },
};

interface KnowledgeDialogsProps {
  screen: KnowledgeScreen;
  onStartReport: ReportStarter | undefined;
}

export function KnowledgeDialogs({ screen, onStartReport }: KnowledgeDialogsProps) {
  const state = useStore(screen.state);
  // The feedback line of the page blanks its error while a dialog is open, so each dialog has to
  // show this one itself.
  const { dialog, error } = state;
  if (!dialog) return null;
  // The key gives each kind its own form. Without it a direct change from `team` to `project`
  // would keep the typed name, since the input holds its own text.
  if (dialog !== 'report') return <CreationDialog key={dialog} screen={screen} kind={dialog} />;
  return (
    <DialogFrame
      title="导入脱敏报表"
      description="CSV 和 XLSX 在本机提取。预览经确认后，可保存至当前企业项目或用于起草分析。"
      holdsInput
      className="sm:max-w-2xl"
      onClose={() => void closeLibraryForm(screen.closeDialog)}
    >
      <ReportImportPanel
        key={placeOf(state)}
        onStartReport={onStartReport}
        destination={destinationIn(screen, state)}
      />
      <ErrorLine text={error} />
    </DialogFrame>
  );
}

function CreationDialog({ screen, kind }: { screen: KnowledgeScreen; kind: 'team' | 'project' }) {
  const state = useStore(screen.state);
  // Disabling the name field during the task loses nothing, because `KnowledgeForm` reads the
  // fields before the task starts.
  const locked = isLocked(state);
  const nameField = useRef<HTMLInputElement>(null);
  const { title, label, action } = texts[kind];
  // A new project needs the enterprise it belongs to. A new enterprise has none, so `create` gets
  // undefined there.
  const teamId = kind === 'project' ? currentTeam(state)?.id : undefined;
  return (
    <DialogFrame
      title={title}
      busy={locked}
      holdsInput
      initialFocus={nameField}
      className="sm:max-w-[440px]"
      onClose={screen.closeDialog}
    >
      <KnowledgeForm
        screen={screen}
        className="grid gap-3"
        onSubmit={(read) => screen.create(read('name').trim(), teamId)}
      >
        <Field label={label}>
          <Input
            ref={nameField}
            name="name"
            required
            maxLength={80}
            autoComplete="off"
            disabled={locked}
          />
        </Field>
        <ErrorLine text={state.error} />
        <Button type="submit" className="justify-self-end" disabled={locked}>
          {locked && <Spinner />}
          {action}
        </Button>
      </KnowledgeForm>
    </DialogFrame>
  );
}
