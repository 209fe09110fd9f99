/** A name with its value, as they stand in a form: a header, a variable. */
export interface Pair {
  key: string;
  value: string;
  /** The value was entered in this form. */
  isEdited?: boolean;
}

export type PairFault = 'bothRequired' | 'noSpaces' | 'duplicate';

/** Why a pair cannot have this name. `rivals` are those whose names are taken, in any case. */
export function findNameFault(name: string, rivals: readonly Pair[]): PairFault | undefined {
  if (/\s/.test(name)) return 'noSpaces';
  const isTaken = rivals.some(({ key }) => key.trim().toLowerCase() === name.toLowerCase());
  return name && isTaken ? 'duplicate' : undefined;
}

export function findPairFault({ key, value }: Pair, rivals: readonly Pair[]) {
  return key.trim() && value.trim() ? findNameFault(key, rivals) : 'bothRequired';
}
