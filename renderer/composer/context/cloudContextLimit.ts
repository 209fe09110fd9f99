import { useEffect } from 'react';
import { contextRevisionKey } from '../../agent/providers/cloudModelContext.ts';
import {
  cloudModelCatalog,
  refreshCloudModelCatalog,
} from '../../models/cloud/cloudModelCatalog.ts';
import { modelSettingsUpdatedEvent } from '../../models/cloud/cloudModelSettings.ts';
import { useStore } from '../../lib/store.ts';

let isFollowing = false;

/** Reads the settings once for all meters, and again when this or another window changed them. */
function followSettings(): void {
  if (isFollowing) return;
  isFollowing = true;
  const read = () => void refreshCloudModelCatalog();
  window.addEventListener(modelSettingsUpdatedEvent, read);
  window.addEventListener('storage', ({ key }) => key === contextRevisionKey && read());
  read();
}

/** The context window that the account has for a cloud model; nothing until it is known. */
export function useCloudContextLimit(model: string | undefined): number | undefined {
  useEffect(() => {
    if (model) followSettings();
  }, [model]);
  const limit = useStore(cloudModelCatalog, ({ settings }) => {
    const found = model ? settings.find(({ id }) => id === model) : undefined;
    return found && (found.context || found.defaultContext || found.maxContext);
  });
  return limit || undefined;
}
