/*
 * Puts the same title and extension rules on a full page, with a back button that calls onClose in
 * place of a dialog's close control.
 */
import { useIntl } from '../../shell/i18n.ts';
import { BackButton } from '../../shell/ui/BackButton.tsx';
import { ExtensionRules } from './ExtensionRules.tsx';
import { permissionRulesMessages } from './permissionRules.ts';

/** The rules of the dialog, as a page. */
export function PermissionSettingsView({ onClose }: { onClose: () => void }) {
  const { formatMessage } = useIntl();
  return (
    <div className="mx-auto grid max-w-[760px] gap-4 px-6 py-12">
      <BackButton className="justify-self-start" onClick={onClose} />
      <h1 className="text-heading-lg">{formatMessage(permissionRulesMessages.title)}</h1>
      <ExtensionRules />
    </div>
  );
}
