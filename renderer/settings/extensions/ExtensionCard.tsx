import { Settings } from 'lucide-react';
import { useState } from 'react';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { getExtensionDisplayName } from '../../shell/config/extensionNames.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Switch } from '../../shell/ui/Switch.tsx';
import { ExtensionIcon } from '../icons/OrvaneFeatureIcon.tsx';
import { cardIdOf, extensionDisplayInfo } from './extensionCards.ts';
import { MissingNote } from './MissingNote.tsx';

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

export interface ExtensionCardActions {
  /** Tells the user itself when it fails. */
  onToggle: (extension: ConfiguredExtension) => Promise<void>;
  onConfigure: (extension: ConfiguredExtension) => void;
}

interface ExtensionCardProps extends ExtensionCardActions {
  extension: ConfiguredExtension;
  /** The agent does not have the program behind it. */
  isMissing: boolean;
}

export function ExtensionCard({ extension, isMissing, onToggle, onConfigure }: ExtensionCardProps) {
  const { formatMessage } = useIntl();
  const [wanted, setWanted] = useState<boolean>();
  const name = getExtensionDisplayName(extension);
  const { description, command } = extensionDisplayInfo(extension);

  async function toggle(enabled: boolean): Promise<void> {
    setWanted(enabled);
    await onToggle(extension).catch(() => undefined);
    setWanted(undefined);
  }

  return (
    <li
      id={cardIdOf(extension.name)}
      className="flex min-w-0 flex-col gap-1.5 rounded-lg border bg-background-primary px-4 py-3"
    >
      <div className="flex h-6 items-center gap-2">
        <ExtensionIcon name={extension.name} />
        <h3 className="min-w-0 flex-1 truncate text-md font-semibold" title={name}>
          {name}
        </h3>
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
      </div>
      {description && (
        <p className="line-clamp-3 text-sm text-pretty wrap-anywhere text-text-secondary">
          {description}
        </p>
      )}
      {command && (
        <code
          className="line-clamp-2 font-mono text-xs break-all text-text-tertiary"
          title={command}
        >
          {command}
        </code>
      )}
      {isMissing && <MissingNote name={extension.name} />}
    </li>
  );
}
