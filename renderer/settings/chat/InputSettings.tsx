import { useEffect, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { useIntl } from '../../shell/i18n.ts';
import { SwitchRow } from '../../shell/ui/SettingRow.tsx';
import { NotUsedNote } from '../agentConfig/ConfigNotes.tsx';
import { useSaveConfig } from '../agentConfig/useAgentConfig.tsx';
import { chatSettingsMessages as texts } from './chatSettingsMessages.ts';

const LIVE_VOICE = 'NIMBREL_LIVE_VOICE_ENABLED';
const waysToSayOn: readonly unknown[] = [true, 1, '1', 'true'];

export function LiveVoiceToggle() {
  const { formatMessage } = useIntl();
  const { read } = useConfig();
  const save = useSaveConfig();
  const [isOn, setOn] = useState<boolean>();
  useEffect(
    () => void read(LIVE_VOICE).then((value) => setOn(waysToSayOn.includes(value))),
    [read],
  );
  return (
    <SwitchRow
      label={formatMessage(texts.liveVoice)}
      description={
        <>
          {formatMessage(texts.liveVoiceDescription)}
          <NotUsedNote />
        </>
      }
      checked={isOn ?? false}
      disabled={isOn === undefined}
      onChange={(value) => void save(LIVE_VOICE, value).then((isSaved) => isSaved && setOn(value))}
    />
  );
}

export function SpellcheckToggle() {
  const { formatMessage } = useIntl();
  const [isOn, setOn] = useState(true);
  useEffect(() => void desktopBridge.getSpellcheckState().then(setOn), []);
  return (
    <SwitchRow
      label={formatMessage(texts.spellcheck)}
      description={formatMessage(texts.spellcheckDescription)}
      checked={isOn}
      onChange={(value) => {
        setOn(value);
        void desktopBridge.setSpellcheck(value);
      }}
    />
  );
}
