/** What documents, workbooks and presentations have in common, so that they look like one set. */

export const AUTHOR = 'Orvane';
export const FONT = 'Microsoft YaHei';

export const colours = {
  heading: '183458',
  text: '344054',
  quiet: '667085',
  line: 'D0D5DD',
  tint: 'F2F5F9',
  paper: 'FFFFFF',
  accents: ['2F6FBF', '3AA6A0', 'E5A23C', '8A6FC2', 'D9695F', '8393A7'],
  /** For the slices of a pie that has more of them than there are accents. */
  lightAccents: ['97B7DF', '9CD2CF', 'F2D09D', 'C4B7E0', 'ECB4AF', 'C1C9D3'],
} as const;

export interface Picture {
  readonly bytes: Uint8Array;
  readonly format: 'png' | 'jpeg';
  /** In pixels. */
  readonly width: number;
  readonly height: number;
}

/** By the address under which the content names them. */
export type Pictures = ReadonlyMap<string, Picture>;

export function pictureAt(pictures: Pictures, address: string): Picture {
  const picture = pictures.get(address);
  if (!picture) throw new Error(`The picture ${address} is missing.`);
  return picture;
}

/** Frequent words, by which languages in Latin letters are told apart. */
const FREQUENT_WORDS = {
  'en-US': 'the and of to is for in with your',
  'de-DE': 'und der die das ist für mit von im',
  'es-ES': 'el los las una para con del en y',
  'fr-FR': 'et les des une est pour du le à',
  'it-IT': 'il di che per della una gli con e',
  'nl-NL': 'en het een van voor met de is niet',
  'pt-BR': 'os uma para com do da não em e',
};

/** That of the Latin letters in a whole file, English if in doubt. */
export function latinLanguageOf(text: string): string {
  const words = text.toLowerCase().match(/\p{Script=Latin}+/gu) ?? [];
  const counts = Object.entries(FREQUENT_WORDS).map(([language, list]) => {
    const frequent = new Set(list.split(' '));
    return [language, words.filter((word) => frequent.has(word)).length] as const;
  });
  return counts.reduce((best, one) => (one[1] > best[1] ? one : best))[0];
}

/** Spelling is checked and lines are broken by the rules of this language. */
export function languageOf(text: string): string {
  return /\p{Script=Han}/u.test(text) ? 'zh-CN' : 'en-US';
}
