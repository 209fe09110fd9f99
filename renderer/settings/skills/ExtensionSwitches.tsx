/*
 * Lists the configured extensions as cards with a switch each, leaving out those with a switch
 * elsewhere. A press goes to `toggle`, which writes the new state to the configuration and tells
 * the outcome in a toast. `busyKey` ties the two together: while it names an extension, that card
 * shows the state being aimed at and all switches are read-only.
 */
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { configKeyOf } from '../../shell/config/builtinExtensions.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { getExtensionDisplayName } from '../../shell/config/extensionNames.ts';
import { COMPONENT_MISSING } from '../../shell/config/extensionSwitches.ts';
import { useIntl } from '../../shell/i18n.ts';
import { toast } from '../../shell/toasts/toasts.ts';
import { Switch } from '../../shell/ui/Switch.tsx';
import { isBrowserController } from '../extensions/browsers/browserControllers.ts';
import { ExtensionCard, ExtensionGrid } from '../extensions/ExtensionCard.tsx';
import { findExtensions } from '../extensions/extensionCards.ts';

/** Each of these is switched in a place of its own. */
const isSwitchedElsewhere = (name: string) =>
  ['memory', 'orvane-sorvel'].includes(name) || isBrowserController(name);

/** Which extensions new chats can use. `missingKeys` name those without their program. */
export function ExtensionSwitches({ missingKeys }: { missingKeys: readonly string[] }) {
  const navigate = useNavigate();
  const { extensionsList, setExtensionEnabled } = useConfig();
  const { locale } = useIntl();
  // The key of the extension being switched, or empty when none is.
  const [busyKey, setBusyKey] = useState('');

  async function toggle(extension: ConfiguredExtension): Promise<void> {
    const key = configKeyOf(extension);
    // The state to reach, not the present one.
    const isOn = !extension.enabled;
    setBusyKey(key);
    try {
      // Refused before the configuration is touched, and reported by the toast below like any
      // other failure. Switching off stays possible without the program.
      if (isOn && missingKeys.includes(key)) throw new Error(COMPONENT_MISSING);
      await setExtensionEnabled(key, isOn);
      const title = getExtensionDisplayName(extension);
      toast.success(`${title}已${isOn ? '开启' : '关闭'}，新会话生效`);
    } catch (error) {
      toast.error(getErrorMessage(error) || '切换技能失败');
    }
    // Reached after a failure too, since the catch above doesn't throw again; otherwise the
    // switches would stay locked.
    setBusyKey('');
  }

  return (
    <section aria-label="技能与连接器" className="grid gap-3">
      <header className="text-sm">
        <div className="flex flex-wrap items-center justify-between gap-x-3">
          <h2 className="text-md font-semibold">技能与连接器</h2>
          <button
            type="button"
            className="min-h-6 text-text-info underline"
            onClick={() => void navigate('/extensions')}
          >
            管理自定义连接器
          </button>
        </div>
        <p className="text-text-secondary">
          管理新会话可使用的工具。当前会话的工具可在输入框中临时切换。
        </p>
      </header>
      <ExtensionGrid>
        {/* The order of the configuration would change with the first use of a switch. */}
        {findExtensions(extensionsList, '', locale)
          .filter(({ name }) => !isSwitchedElsewhere(name))
          .map((extension) => {
            // The same key serves `missingKeys`, `busyKey` and React, so the card, its warning and
            // its switch agree on which extension is meant.
            const key = configKeyOf(extension);
            // Names what a press will do, the opposite of the present state. The comparison for
            // `checked` flips the state while busy: an extension that is off (false) and being
            // switched (true) shows as on, and falls back if the call fails.
            const verb = extension.enabled ? '关闭' : '开启';
            return (
              <ExtensionCard key={key} extension={extension} isMissing={missingKeys.includes(key)}>
                <Switch
                  aria-label={`${verb} ${getExtensionDisplayName(extension)}`}
                  checked={extension.enabled !== (busyKey === key)}
                  readOnly={busyKey !== ''}
                  onCheckedChange={() => void toggle(extension)}
                />
              </ExtensionCard>
            );
          })}
      </ExtensionGrid>
    </section>
  );
}
