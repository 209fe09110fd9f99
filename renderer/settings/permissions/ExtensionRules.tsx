/*
 * Lists the extensions that can have tool rules, each as a button that opens the tool levels of
 * that extension. The list comes from the shared configuration, is requested again on mount, and
 * is filtered and sorted by extensionsWithRules. Each row holds its own open state, and its dialog
 * is mounted just while open, so unsaved picks are gone once it closes.
 */
import { ChevronRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { lookupExtensionDisplay } from '../../shell/config/extensionNames.ts';
import { useIntl } from '../../shell/i18n.ts';
import { extensionsWithRules, permissionRulesMessages } from './permissionRules.ts';
import { ToolPermissionModal } from './ToolPermissionModal.tsx';

function ExtensionPermissionButton({ extension }: { extension: ConfiguredExtension }) {
  const [isOpen, setOpen] = useState(false);
  const { name } = extension;
  const known = lookupExtensionDisplay(name);
  const ownTitle = 'display_name' in extension && extension.display_name;
  // The known title wins, then the extension's own display name, then its plain name. The "||"
  // also skips an empty display name, and the false that results where the extension has no such
  // field.
  const title = known?.title ?? (ownTitle || name);
  const description = known?.description ?? extension.description;
  return (
    <li>
      <button
        type="button"
        className="flex min-h-13 w-full cursor-pointer items-center gap-4 rounded-md px-2 py-1.5 text-left text-sm transition-colors duration-[120ms] hover:bg-background-secondary"
        onClick={() => setOpen(true)}
      >
        <span className="min-w-0 flex-1">
          <span className="block truncate">{title}</span>
          <span className="block truncate text-xs text-text-secondary">{description}</span>
        </span>
        <ChevronRight aria-hidden className="size-4 shrink-0 text-text-secondary" />
      </button>
      {isOpen && (
        <ToolPermissionModal extensionName={name} title={title} onClose={() => setOpen(false)} />
      )}
    </li>
  );
}

/** The enabled extensions; each leads to the levels of its tools. */
export function ExtensionRules() {
  const { formatMessage } = useIntl();
  const { extensionsList, getExtensions } = useConfig();
  useEffect(() => {
    // A failure is only logged; the rows keep showing whatever extensionsList holds.
    getExtensions(true).catch((error: unknown) => {
      console.error('Failed to load extensions:', error);
    });
  }, [getExtensions]);
  // The row key joins type and name, so extensions that share a name but differ in type remain
  // separate rows.
  return (
    <section className="flex min-h-0 min-w-0 flex-col gap-1">
      <h3 className="text-sm font-semibold">
        {formatMessage(permissionRulesMessages.extensionRules)}
      </h3>
      <ul className="-mx-3 overflow-y-auto p-1">
        {extensionsWithRules(extensionsList).map((extension) => (
          <ExtensionPermissionButton
            key={`${extension.type} ${extension.name}`}
            extension={extension}
          />
        ))}
      </ul>
    </section>
  );
}
