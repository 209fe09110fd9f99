/*
 * Draws the card of one extension with its switch and, where allowed, a button to configure it.
 * The switch shows the wanted position while the parent writes the change, then falls back to the
 * flag in the extension.
 */
import { Settings } from 'lucide-react';
import { useState } from 'react';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { getExtensionDisplayName } from '../../shell/config/extensionNames.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Switch } from '../../shell/ui/Switch.tsx';
import { ExtensionCard } from './ExtensionCard.tsx';
import { extensionDisplayInfo } from './extensionCards.ts';

const messages = defineMessages({
  configure: {
    id: 'extensionItem.configureExtension',
    defaultMessage: 'Configure {name} Extension',
  },
  toggle: {
    id: 'extensionItem.toggleExtension',
    defaultMessage: 'Toggle {name} extension On or Off',
  },
});

export interface ExtensionActions {
  /** Tells the user itself when it fails. */
  onToggle: (extension: ConfiguredExtension) => Promise<void>;
  onConfigure: (extension: ConfiguredExtension) => void;
}

interface ManagedExtensionProps extends ExtensionActions {
  extension: ConfiguredExtension;
  /**
   * Passed on to the card alone; the switch stays usable, and refusing to switch on is left to
   * onToggle.
   */
  isMissing: boolean;
}

export function ManagedExtension(props: ManagedExtensionProps) {
  const { extension, isMissing, onToggle, onConfigure } = props;
  const { formatMessage } = useIntl();
  // Undefined when no change is under way. For an enabled extension, a press sets false and the
  // switch moves at once; back at undefined, it shows extension.enabled again, whether the write
  // succeeded or not.
  const [wanted, setWanted] = useState<boolean>();
  const name = getExtensionDisplayName(extension);

  // The argument sets just what is shown meanwhile; onToggle gets the extension and works out the
  // direction from its flag.
  async function toggle(enabled: boolean): Promise<void> {
    setWanted(enabled);
    // The rejection is swallowed since the user has been told already. Without the catch, the
    // reset below would be skipped and the switch would stay read-only.
    await onToggle(extension).catch(() => undefined);
    setWanted(undefined);
  }

  // Built-in and bundled extensions get no button, so their settings cannot be opened from the
  // card.
  return (
    <ExtensionCard
      extension={extension}
      isMissing={isMissing}
      command={extensionDisplayInfo(extension).command}
    >
      {extension.type !== 'builtin' && !extension.bundled && (
        <IconButton
          size="sm"
          label={formatMessage(messages.configure, { name })}
          onClick={() => onConfigure(extension)}
        >
          <Settings aria-hidden />
        </IconButton>
      )}
      <Switch
        aria-label={formatMessage(messages.toggle, { name })}
        checked={wanted ?? extension.enabled}
        readOnly={wanted !== undefined}
        onCheckedChange={(enabled) => void toggle(enabled)}
      />
    </ExtensionCard>
  );
}
