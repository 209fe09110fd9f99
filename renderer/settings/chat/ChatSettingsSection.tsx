/*
 * Lays out the chat settings as a stack of cards: approval mode, project hints, input options,
 * response display and security. The section passes no setting values down to the controls, so a
 * card can be moved without rewiring it. The one piece of state held here is the hints card's
 * flag, which opens the editor dialog.
 */
import { FileText } from 'lucide-react';
import { useState } from 'react';
import { getDefaultWorkingDir } from '../../shell/config/workingDir.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Card } from '../../shell/ui/Card.tsx';
import { SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { DictationSettings } from '../dictation/DictationSettings.tsx';
import { ApprovalModeSelector } from '../permissions/ApprovalModeSelector.tsx';
import { chatSettingsMessages as texts } from './chatSettingsMessages.ts';
import { HintsFileEditor } from './HintsFileEditor.tsx';
import { LiveVoiceToggle, SpellcheckToggle } from './InputSettings.tsx';
import { ResponseStyleSection, ShowThinkingSetting } from './ResponseStyleSection.tsx';
import { SecuritySettings } from './SecuritySettings.tsx';

export function ChatSettingsSection() {
  const { formatMessage } = useIntl();
  return (
    <>
      <SettingsCard
        title={formatMessage(texts.modeTitle)}
        description={formatMessage(texts.modeDescription)}
      >
        <ApprovalModeSelector />
      </SettingsCard>
      <HintsCard />
      <Card className="gap-0 px-4 py-1.5 *:first:border-t-0">
        <LiveVoiceToggle />
        <DictationSettings />
        <SpellcheckToggle />
      </Card>
      <SettingsCard
        title={formatMessage(texts.responseStyles)}
        description={formatMessage(texts.responseStylesDescription)}
      >
        <ResponseStyleSection />
        <ShowThinkingSetting />
      </SettingsCard>
      <SecuritySettings />
    </>
  );
}

function HintsCard() {
  const { formatMessage } = useIntl();
  // The editor is mounted only while this is true, so its text, failure and saving state are
  // dropped on closing, and the next opening begins with a fresh state. The flag goes back to
  // false through onClose, which the editor hands to closeForm instead of calling it directly.
  const [isEditing, setEditing] = useState(false);
  return (
    <>
      <SettingsCard
        title={formatMessage(texts.hints)}
        description={formatMessage(texts.hintsDescription)}
        action={
          <Button size="sm" variant="outline" onClick={() => setEditing(true)}>
            <FileText aria-hidden />
            {formatMessage(texts.configure)}
          </Button>
        }
      />
      {isEditing && (
        <HintsFileEditor directory={getDefaultWorkingDir()} onClose={() => setEditing(false)} />
      )}
    </>
  );
}
