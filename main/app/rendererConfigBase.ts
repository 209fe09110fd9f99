/*
 * Merges four copied environment variables with values worked out in this process, such as the
 * agent's root folder, the service constants and the locale.
 */
import type { RendererConfig } from '../../shared/rendererConfig.ts';
import { agentRootFolder } from '../agent-host/localAgentServer.ts';
import { customerServiceId, serviceOrigin } from '../cloud/serviceOrigin.ts';
import { effectiveLocale } from '../settings/settings.ts';

/**
 * Keeps the keys whose type admits any string, so fromEnvironment cannot be given a purely boolean
 * one.
 */
type TextKey = {
  [Key in keyof RendererConfig]-?: string extends RendererConfig[Key] ? Key : never;
}[keyof RendererConfig];

export function fromEnvironment(...names: TextKey[]): RendererConfig {
  const config: RendererConfig = {};
  for (const name of names) {
    const value = process.env[name];
    // An unset variable leaves no key at all, while an empty one is copied.
    if (value !== undefined) config[name] = value;
  }
  return config;
}

/** What every window of the application is told, whatever it shows. */
export function rendererConfigBase(): RendererConfig {
  // Without a locale the key is left out rather than set to undefined.
  const locale = effectiveLocale();
  return {
    ...fromEnvironment(
      'NIMBREL_DEFAULT_PROVIDER',
      'NIMBREL_DEFAULT_MODEL',
      'NIMBREL_PREDEFINED_MODELS',
      'NIMBREL_VERSION',
    ),
    NIMBREL_PATH_ROOT: agentRootFolder(),
    NIMBREL_ALLOWLIST_WARNING: process.env['NIMBREL_ALLOWLIST_WARNING'] === 'true',
    serviceOrigin,
    customerServiceId,
    ...(locale !== undefined && { NIMBREL_LOCALE: locale }),
  };
}
