/** What shows nothing or turns the text around. */
const UNSEEN = String.raw`(?![\t\n])[\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}]`;
/** What looks like a blank and is none to a shell. */
const ODD_BLANK = String.raw`(?![ \n])[\p{Z}\u2800]`;

const scripts = (...names: string[]) =>
  names.map((name) => String.raw`\p{Script=${name}}`).join('');
const PLAIN = scripts('Inherited', 'Latin', 'Greek', 'Cyrillic', 'Han', 'Hiragana', 'Katakana');
const FROM_RIGHT = scripts('Arabic', 'Hebrew', 'Syriac', 'Thaana', 'Nko');

/** Where languages and emoji need a character that is not seen by itself. */
const NEEDED = [
  // This is a blank where it ends no line.
  String.raw`\r`,
  // A family or a profession is several emoji joined to one.
  String.raw`(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}\uFE0F])\u200D(?=\p{Extended_Pictographic})`,
  String.raw`(?<=\p{Emoji})[\uFE0E\uFE0F]`,
  // The flags of England, Scotland and Wales.
  ...['gbeng', 'gbsct', 'gbwls'].map((region) => String.raw`(?<=\u{1F3F4})${asTags(region)}`),
  // Letters of India, Arabia, Thailand or Mongolia take another form or end a word.
  String.raw`(?<=[[\p{L}\p{M}]--[\p{Script=Hangul}${PLAIN}]])[\u200B-\u200D\u180B-\u180F]`,
  String.raw`(?<=[${FROM_RIGHT}][^\p{L}\n]{0,3})[\u200E\u200F\u061C]`,
  String.raw`[\u200E\u200F\u061C](?=[^\p{L}\n]{0,3}[${FROM_RIGHT}])`,
  String.raw`(?<=\p{L})\u00AD(?=\p{L})`,
  // These stand before numbers and are seen.
  String.raw`[\u0600-\u0605\u06DD\u070F\u0890\u0891\u08E2]`,
];
/** The rare form of a Chinese character, as names have it. */
const HAN_FORM = String.raw`(?<=\p{Script=Han})[\uFE00-\uFE0F\u{E0100}-\u{E01EF}]`;
/** More different ones stand in hardly any text, and each could carry a letter of a hidden one. */
const MOST_HAN_FORMS = 4;

function asTags(letters: string): string {
  const codes = Array.from(letters, (letter) => 0xe0000 + (letter.codePointAt(0) ?? 0));
  return [...codes, 0xe007f].map((code) => String.raw`\u{${code.toString(16)}}`).join('');
}

/** Finds runs of one hidden character. What is needed comes as the first group. */
const finder = (hidden: string, needed: readonly string[]) =>
  new RegExp(`(?=${hidden})(?:(${needed.join('|')})|(.)\\2*)`, 'gsv');
const inCommand = finder(`${UNSEEN}|${ODD_BLANK}`, ['(?!)']);
const inText = finder(UNSEEN, [...NEEDED, HAN_FORM]);
const inTextOfManyForms = finder(UNSEEN, NEEDED);
const hanForms = new RegExp(`.${HAN_FORM}`, 'gsv');

function replaceHidden(
  text: string,
  hidden: RegExp,
  sign: (character: string, count: number) => string,
): string {
  return text.replace(hidden, (run, needed: string | undefined, character: string) =>
    needed === undefined ? sign(character, run.length / character.length) : run,
  );
}

const hiddenInText = (text: string) =>
  new Set(text.match(hanForms)).size > MOST_HAN_FORMS ? inTextOfManyForms : inText;

function signOf(character: string, count: number): string {
  const code = (character.codePointAt(0) ?? 0).toString(16).toUpperCase();
  return `‹U+${code.padStart(4, '0')}${count > 1 ? ` ×${count}` : ''}›`;
}

/** So much white space could push what follows out of sight. */
const GAP = /[ \t\n]{4,}/g;
/** In a command the others have signs of their own. */
const ANY_GAP = /[\p{Z}\u2800\t\r\n]{4,}/gu;
const WIDEST_INDENT = 40;
const WIDEST_GAP = 7;
const TAB_WIDTH = 8;
const MOST_BREAKS = { command: 3, text: 10 };

function shortenGap(gap: string, widest: number, mostBreaks: number): string {
  const lineBreaks = gap.split('\n').length - 1;
  if (lineBreaks > mostBreaks) return `‹空行 ×${lineBreaks - 1}›\n`;
  const width = gap.length + (gap.split('\t').length - 1) * (TAB_WIDTH - 1);
  return width > widest ? `‹空白 ×${gap.length}›${lineBreaks > 0 ? '\n' : ''}` : gap;
}

/**
 * What runs, with a visible sign for everything that counts and cannot be seen. Blanks at the start
 * of a line may be many, inside it few: they could look like the end of a command.
 */
export function showHiddenCharacters(text: string, lineEnd: '↵' | ''): string {
  return replaceHidden(text, inCommand, signOf)
    .replace(GAP, (gap, at: number) =>
      shortenGap(
        gap,
        at === 0 || gap.includes('\n') ? WIDEST_INDENT : WIDEST_GAP,
        MOST_BREAKS.command,
      ),
    )
    .replaceAll('\n', `${lineEnd}\n`);
}

/** The same for what people read: characters that a language or an emoji needs stay as they are. */
export function showHiddenInText(text: string): string {
  return replaceHidden(text, hiddenInText(text), signOf).replace(ANY_GAP, (gap) =>
    shortenGap(gap, WIDEST_INDENT, MOST_BREAKS.text),
  );
}

/** The text without what `showHiddenInText` gives a sign. */
export function withoutHiddenInText(text: string): string {
  return replaceHidden(text, hiddenInText(text), () => '');
}
