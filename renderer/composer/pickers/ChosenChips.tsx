import { useStore } from '../../lib/store.ts';
import { useSessionTeam } from '../../team/sessionTeam.ts';
import { keptSelections } from '../sending/keptSelections.ts';
import type { ComposerSelection } from '../sending/selections.ts';
import { dropTeam } from '../sending/useSelections.ts';
import { SelectionChip, TeamChip } from './SelectionChips.tsx';

/** The skill that a home screen shows as its app. */
export interface AppSkill {
  readonly item: ComposerSelection;
  readonly onRemove: () => void;
}

interface ChosenChipsProps {
  /** Where the choices are kept. */
  place: string;
  /** The pressed chip is gone. */
  onRemoved: () => void;
}

function useChoices({ place, onRemoved }: ChosenChipsProps) {
  const store = keptSelections(place);
  return {
    choices: useStore(store),
    remove: ({ id }: ComposerSelection) => {
      store.set(store.get().filter((item) => item.id !== id));
      onRemoved();
    },
  };
}

interface SkillChipsProps extends ChosenChipsProps {
  appSkill: AppSkill | undefined;
}

export function SkillChips({ appSkill, ...host }: SkillChipsProps) {
  const { choices, remove } = useChoices(host);
  const skills = choices.filter(({ id, expert }) => !expert && id !== appSkill?.item.id);
  if (!appSkill && skills.length === 0) return null;
  return (
    <div className="mb-2 flex flex-wrap gap-1.5">
      {appSkill && (
        <SelectionChip
          item={appSkill.item}
          remove={() => {
            appSkill.onRemove();
            // The skill may have been picked before the app was opened.
            remove(appSkill.item);
          }}
        />
      )}
      {skills.map((item) => (
        <SelectionChip key={item.id} item={item} remove={() => remove(item)} />
      ))}
    </div>
  );
}

interface ChatChipProps extends ChosenChipsProps {
  /** Null for a chat that the first message creates. */
  sessionId: string | null;
}

export function ExpertChip({ sessionId, ...host }: ChatChipProps) {
  const { choices, remove } = useChoices(host);
  const hasTeam = useSessionTeam(sessionId) !== undefined;
  const expert = choices.find((item) => item.expert);
  if (hasTeam || !expert) return null;
  return <SelectionChip item={expert} remove={() => remove(expert)} />;
}

export function ChatTeamChip({ sessionId, onRemoved }: Omit<ChatChipProps, 'place'>) {
  const team = useSessionTeam(sessionId);
  if (!team) return null;
  return (
    <TeamChip
      team={team}
      remove={() => {
        dropTeam(sessionId);
        onRemoved();
      }}
    />
  );
}
