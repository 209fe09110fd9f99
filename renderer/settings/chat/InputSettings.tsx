/*
 * Draws two switches for the chat input. Live voice is a key in the agent config, while spellcheck
 * is read and set through the desktop bridge, so the two use different hooks for saving.
 */
import { desktopBridge } from '../../agent/bridge.ts';
import { useIntl } from '../../shell/i18n.ts';
import { SwitchRow } from '../../shell/ui/SettingRow.tsx';
import { useAgentConfig, useSaveConfig } from '../agentConfig/useAgentConfig.tsx';
import { useAppSaving, useCoreValue } from '../useAppSetting.ts';
import { chatSettingsMessages as texts } from './chatSettingsMessages.ts';

const LIVE_VOICE = 'NIMBREL_LIVE_VOICE_ENABLED';
/**
 * The lookup is strict about types, so 1 and '1' are listed separately. Anything else, such as
 * 'TRUE' or a missing value, shows as off.
 */
const waysToSayOn: readonly unknown[] = [true, 1, '1', 'true'];

export function LiveVoiceToggle() {
  const { formatMessage } = useIntl();
  const { config, isReady } = useAgentConfig();
  const save = useSaveConfig();
  return (
    <SwitchRow
      label={formatMessage(texts.liveVoice)}
      description={formatMessage(texts.liveVoiceDescription)}
      checked={waysToSayOn.includes(config[LIVE_VOICE])}
      disabled={!isReady}
      onChange={(value) => void save(LIVE_VOICE, value)}
    />
  );
}

const readSpellcheck = () => desktopBridge.getSpellcheckState();

export function SpellcheckToggle() {
  const { formatMessage } = useIntl();
  // Shows as on until a value has been read.
  const [isOn = true, setOn] = useCoreValue(readSpellcheck);
  // The switch moves only after setSpellcheck resolves; a rejected write leaves it as it was.
  const keep = useAppSaving();
  return (
    <SwitchRow
      label={formatMessage(texts.spellcheck)}
      description={formatMessage(texts.spellcheckDescription)}
      checked={isOn}
      onChange={(value) => void keep(desktopBridge.setSpellcheck(value).then(() => setOn(value)))}
    />
  );
}
