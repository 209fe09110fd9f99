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
  /** A pie with more slices than there are accents goes on with these. */
  lightAccents: ['97B7DF', '9CD2CF', 'F2D09D', 'C4B7E0', 'ECB4AF', 'C1C9D3'],
} as const;

export interface Picture {
  readonly bytes: Uint8Array;
  readonly format: 'png' | 'jpeg';
  /** In pixels. */
  readonly width: number;
  readonly height: number;
}

/** The keys are the addresses by which the content names its pictures. */
export type Pictures = ReadonlyMap<string, Picture>;

export function pictureAt(pictures: Pictures, address: string): Picture {
  const picture = pictures.get(address);
  if (!picture) throw new Error(`The picture ${address} is missing.`);
  return picture;
}

/** Frequent words and letters by which languages are told apart. */
const SIGNS = {
  'en-US': 'the|and|of|to|is|for|with|your',
  'de-DE': 'und|der|die|das|ist|mit|von|.*[äöüß].*',
  'es-ES': 'el|los|las|una|del|por|y|.*ñ.*',
  'fr-FR': 'les|des|une|est|pour|du|et|.*[çèêœ].*',
  'it-IT': 'il|di|che|per|della|gli|sono',
  'nl-NL': 'het|een|van|voor|met|niet|zijn',
  'pt-BR': 'os|uma|do|da|em|.*[ãõ].*',
};

/** The language of the Latin letters in a whole file, or English if in doubt. */
export function latinLanguageOf(text: string): string {
  const words = text.toLowerCase().match(/\p{Script=Latin}+/gu) ?? [];
  const counts = Object.entries(SIGNS).map(([language, signs]) => {
    const sign = new RegExp(`^(?:${signs})$`);
    return { language, count: words.filter((word) => sign.test(word)).length };
  });
  return counts.reduce((best, one) => (one.count > best.count ? one : best)).language;
}

/** Spelling is checked and lines are broken by the rules of this language. */
export function languageOf(text: string): string {
  return /\p{Script=Han}/u.test(text) ? 'zh-CN' : 'en-US';
}
