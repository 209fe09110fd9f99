import { useState } from 'react';

/** What a control shows: the user's edit until that has been stored, else the stored value. */
export function useEdited<Value>(stored: Value) {
  const [edit, setEdit] = useState<{ value: Value }>();
  return {
    value: edit ? edit.value : stored,
    isEdited: edit !== undefined,
    edit: (value: Value) => setEdit({ value }),
    discard: () => setEdit(undefined),
    /** Shows `value` while `saving` runs, and after it has failed. A later edit stays. */
    showWhile: (value: Value, saving: Promise<boolean>): void => {
      const sent = { value };
      setEdit(sent);
      void saving.then((isSaved) => isSaved && setEdit((now) => (now === sent ? undefined : now)));
    },
  };
}
