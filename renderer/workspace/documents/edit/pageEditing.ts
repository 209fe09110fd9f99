import type { ChangeEvent } from 'react';
import type { EditField, Edits } from '../../../../shared/office/edit/editPage.ts';
import { type Store, useStore } from '../../../lib/store.ts';

/** What every page editor and each of its fields gets. */
export interface Editing {
  edits: Store<Edits>;
  update: (field: EditField, text: string) => void;
}

/** The properties that tie an input or a text area to a field. */
export function useFieldText(field: EditField, { edits, update }: Editing) {
  const edited = useStore(edits, (all) => all.get(field.id));
  return {
    value: edited ?? field.value,
    readOnly: field.locked,
    spellCheck: false,
    'data-edited': edited === undefined ? undefined : '',
    onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      update(field, event.target.value),
  };
}
