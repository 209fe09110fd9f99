import { useEffect, useState } from 'react';
import type { AppSettings, SettableSettingKey } from '../../shared/settings.ts';
import { desktopBridge } from '../agent/bridge.ts';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { showErrorToast } from '../shell/toasts/toasts.ts';

const messages = defineMessages({
  saveFailed: { id: 'configSettings.saveFailed', defaultMessage: 'Save Failed' },
});

/** Tells the user that the core has not kept a choice. */
export function useSaveFailure(): (error: unknown) => void {
  const { formatMessage } = useIntl();
  return (error) => {
    console.error('Failed to save a setting:', error);
    showErrorToast({ title: formatMessage(messages.saveFailed), msg: getErrorMessage(error) });
  };
}

/**
 * A setting as the core has stored it, undefined until that is known, and the way to change it.
 * `save` answers whether the change was kept; if not, the user has been told.
 */
export function useAppSetting<Key extends SettableSettingKey & keyof AppSettings>(key: Key) {
  const [value, setValue] = useState<AppSettings[Key]>();
  const showFailure = useSaveFailure();
  useEffect(() => {
    void desktopBridge.getSetting(key).then(setValue);
  }, [key]);

  const save = async (wanted: AppSettings[Key]): Promise<boolean> => {
    try {
      await desktopBridge.setSetting(key, wanted);
      setValue(wanted);
      return true;
    } catch (error) {
      showFailure(error);
      return false;
    }
  };
  return [value, save] as const;
}
