/*
 * Lets the user pick how responses and the model's thinking are displayed. Both controls read the
 * current choice from a shared store. A new choice goes to that store first, then through the
 * desktop bridge into the settings, and last out as an app event; a failed write still rejects,
 * and that promise is handed to the function from useAppSaving.
 */
import { useId } from 'react';
import type { AppSettings } from '../../../shared/settings.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { useStore } from '../../lib/store.ts';
import { responseStyle, showThinking } from '../../shell/config/displaySettings.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Radio } from '../../shell/ui/Checkbox.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { SettingRow } from '../../shell/ui/SettingRow.tsx';
import { useAppSaving } from '../useAppSetting.ts';
import { chatSettingsMessages as texts } from './chatSettingsMessages.ts';

/**
 * The keys are the values that get stored, so renaming one would leave earlier choices matching no
 * radio.
 */
const responseStyles = [
  { key: 'detailed', label: texts.detailed, description: texts.detailedDescription },
  { key: 'concise', label: texts.concise, description: texts.conciseDescription },
] as const;

/**
 * Each mode is also the key of its label in chatSettingsMessages, so a new mode needs a message of
 * the same name.
 */
const showThinkingModes = ['always', 'collapsed', 'never'] as const;

/** The event makes everything read what is stored, so a choice that failed is taken back. */
async function chooseStyle(style: AppSettings['responseStyle']): Promise<void> {
  // Set before the write, so the radio changes without waiting for the bridge.
  responseStyle.set(style);
  try {
    await desktopBridge.setSetting('responseStyle', style);
  } finally {
    // Has to follow the write: sent earlier, it could make listeners read the old setting and undo
    // the choice.
    sendAppEvent(appEvents.RESPONSE_STYLE_CHANGED);
  }
}

async function chooseThinking(mode: AppSettings['showThinking']): Promise<void> {
  showThinking.set(mode);
  try {
    await desktopBridge.setSetting('showThinking', mode);
  } finally {
    // Runs after a failed write too, and the error then carries on to the caller.
    sendAppEvent(appEvents.SHOW_THINKING_CHANGED);
  }
}

export function ResponseStyleSection() {
  const { formatMessage } = useIntl();
  // A name unique to this instance keeps the browser from joining these radios with another group.
  const name = useId();
  // With no style in the store, 'concise' appears chosen, but nothing is written.
  const current = useStore(responseStyle) ?? 'concise';
  const keep = useAppSaving();
  return (
    <div role="radiogroup" aria-label={formatMessage(texts.responseStyles)}>
      {responseStyles.map(({ key, label, description }) => (
        <Radio
          key={key}
          name={name}
          className="min-h-13 cursor-pointer content-center border-t py-2"
          checked={key === current}
          onChange={() => void keep(chooseStyle(key))}
        >
          {formatMessage(label)}
          <span className="block text-xs text-text-secondary">{formatMessage(description)}</span>
        </Radio>
      ))}
    </div>
  );
}

export function ShowThinkingSetting() {
  const { formatMessage } = useIntl();
  // A missing or unknown value matches none of the modes and is shown as 'collapsed'.
  const stored = useStore(showThinking);
  const keep = useAppSaving();
  return (
    <SettingRow
      label={formatMessage(texts.showThinking)}
      description={formatMessage(texts.showThinkingDescription)}
      control={
        <Select
          aria-label={formatMessage(texts.showThinking)}
          className="h-8 w-32 text-sm"
          options={showThinkingModes.map((value) => ({
            value,
            label: formatMessage(texts[value]),
          }))}
          value={showThinkingModes.find((mode) => mode === stored) ?? 'collapsed'}
          onValueChange={(mode) => void keep(chooseThinking(mode))}
        />
      }
    />
  );
}
