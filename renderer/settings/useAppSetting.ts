import { useCallback, useEffect, useState } from 'react';
import type { AppSettings, SettableSettingKey } from '../../shared/settings.ts';
import { desktopBridge } from '../agent/bridge.ts';
import { announceChange, followOtherWindows } from '../shell/config/otherWindows.ts';
import { useSaving } from './useSaving.ts';

/** Does what `useSaving` does for what the core stores: the other windows hear of it. */
export function useAppSaving(): (writing: Promise<unknown>) => Promise<boolean> {
  const keep = useSaving();
  return (writing) => keep(writing.then(() => announceChange('appSettings')));
}

/** What `read` answers, undefined until then, and anew when another window changes a setting. */
export function useCoreValue<Value>(read: () => Promise<Value>) {
  const [value, setValue] = useState<Value>();
  useEffect(() => {
    const load = () => read().then(setValue);
    void load();
    return followOtherWindows('appSettings', load);
  }, [read]);
  return [value, setValue] as const;
}

/** Undefined until it is read. `save` answers whether it was kept; if not, the user was told. */
export function useAppSetting<Key extends SettableSettingKey & keyof AppSettings>(key: Key) {
  const [value, setValue] = useCoreValue<AppSettings[Key]>(
    useCallback(() => desktopBridge.getSetting(key), [key]),
  );
  const keep = useAppSaving();
  const save = (wanted: AppSettings[Key]) =>
    keep(desktopBridge.setSetting(key, wanted).then(() => setValue(wanted)));
  return [value, save] as const;
}
