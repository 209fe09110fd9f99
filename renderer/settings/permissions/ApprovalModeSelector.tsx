/*
 * Lists the approval modes as a radio group, stores the chosen one under NIMBREL_MODE, and opens
 * the permission rules from a gear beside the modes that ask. The marked row is derived from the
 * configuration and not from local state: a click calls save, and the mark moves when the
 * configuration comes back changed. The one piece of local state is whether the rules dialog is
 * open.
 */
import { Settings } from 'lucide-react';
import { lazy, Suspense, useId, useState } from 'react';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Radio } from '../../shell/ui/Checkbox.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { useSaveConfig } from '../agentConfig/useAgentConfig.tsx';
import { permissionRulesMessages } from './permissionRules.ts';

/**
 * React's lazy expects a module with a default export, so the named export is wrapped as one. The
 * import starts when the dialog is first rendered, and the Suspense around it has no fallback, so
 * nothing shows until it has loaded.
 */
const PermissionRulesModal = lazy(async () => ({
  default: (await import('./PermissionRulesModal.tsx')).PermissionRulesModal,
}));

const messages = defineMessages({
  autonomousLabel: { id: 'modeSelectionItem.autonomousLabel', defaultMessage: 'Autonomous' },
  autonomousDescription: {
    id: 'modeSelectionItem.autonomousDescription',
    defaultMessage: 'Full file modification capabilities, edit, create, and delete files freely.',
  },
  autonomousNote: {
    id: 'modeSelectionItem.autonomousNote',
    defaultMessage:
      'A chat begun in the text box still asks first, until you choose full access there.',
  },
  manualLabel: { id: 'modeSelectionItem.manualLabel', defaultMessage: 'Manual' },
  manualDescription: {
    id: 'modeSelectionItem.manualDescription',
    defaultMessage: 'All tools, extensions and file modifications will require human approval',
  },
  smartLabel: { id: 'modeSelectionItem.smartLabel', defaultMessage: 'Smart' },
  smartDescription: {
    id: 'modeSelectionItem.smartDescription',
    defaultMessage: 'Intelligently determine which actions need approval based on risk level',
  },
});

/**
 * The order here is the order of the rows. The keys are the values written to the configuration,
 * so renaming one would leave stored settings without a matching row.
 */
const approvalModes = [
  { key: 'auto', label: messages.autonomousLabel, description: messages.autonomousDescription },
  { key: 'approve', label: messages.manualLabel, description: messages.manualDescription },
  { key: 'smart_approve', label: messages.smartLabel, description: messages.smartDescription },
] as const;

interface ModeSelectionItemProps {
  mode: (typeof approvalModes)[number];
  /**
   * The shared name of the radio inputs, which makes the browser treat them as one group.
   */
  group: string;
  isCurrent: boolean;
  onChoose: () => void;
  onConfigure: () => void;
}

/**
 * The rest element gathers the two callbacks under "on". The note for the automatic mode appears
 * only while that mode is current, and its row has no gear, whereas the other two rows have one
 * whether current or not.
 */
function ModeSelectionItem({ mode, group, isCurrent, ...on }: ModeSelectionItemProps) {
  const { formatMessage } = useIntl();
  return (
    <div className="flex items-center gap-4 border-t">
      <Radio
        name={group}
        checked={isCurrent}
        onChange={on.onChoose}
        className="min-h-13 flex-1 cursor-pointer content-center py-2"
      >
        {formatMessage(mode.label)}
        <span className="block text-xs text-text-secondary">{formatMessage(mode.description)}</span>
        {isCurrent && mode.key === 'auto' && (
          <span className="block text-xs text-text-tertiary">
            {formatMessage(messages.autonomousNote)}
          </span>
        )}
      </Radio>
      {mode.key !== 'auto' && (
        <IconButton label={formatMessage(permissionRulesMessages.title)} onClick={on.onConfigure}>
          <Settings aria-hidden />
        </IconButton>
      )}
    </div>
  );
}

/** The mode that new sessions start with. A row is marked only once its mode is stored. */
export function ApprovalModeSelector() {
  const { config } = useConfig();
  const save = useSaveConfig();
  // A generated id keeps two selectors on one page from joining into a single radio group.
  const group = useId();
  // One flag serves both gears, since the rules they open don't depend on the mode.
  const [showsRules, setShowsRules] = useState(false);
  // A missing or empty setting counts as "auto". A stored value that matches no key leaves all
  // rows unmarked.
  const currentMode = config['NIMBREL_MODE'] || 'auto';

  return (
    <div className="-mb-1.5">
      {approvalModes.map((mode) => (
        <ModeSelectionItem
          key={mode.key}
          mode={mode}
          group={group}
          isCurrent={mode.key === currentMode}
          onChoose={() => void save('NIMBREL_MODE', mode.key)}
          onConfigure={() => setShowsRules(true)}
        />
      ))}
      <Suspense>
        {showsRules && <PermissionRulesModal onClose={() => setShowsRules(false)} />}
      </Suspense>
    </div>
  );
}
