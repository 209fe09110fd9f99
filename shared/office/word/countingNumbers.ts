/** How lists spell their numbers. */

const CHINESE_UNITS = ['', '十', '百', '千', '万'];
/**
 * Must run from the largest value to the smallest, with pairs such as cm between the single
 * letters. 1994 then takes m, cm, xc and iv and becomes mcmxciv.
 */
const ROMAN: readonly (readonly [string, number])[] = [
  ['m', 1000],
  ['cm', 900],
  ['d', 500],
  ['cd', 400],
  ['c', 100],
  ['xc', 90],
  ['l', 50],
  ['xl', 40],
  ['x', 10],
  ['ix', 9],
  ['v', 5],
  ['iv', 4],
  ['i', 1],
];

function roman(number: number): string {
  let rest = number;
  return ROMAN.map(([letters, value]) => {
    const count = Math.floor(rest / value);
    rest %= value;
    return letters.repeat(count);
  }).join('');
}

/** After z come aa, bb and so on. */
function letters(number: number): string {
  // The remainder picks the letter and the quotient its repeats: 26 gives z, 27 gives aa and 28
  // gives bb.
  const letter = String.fromCharCode(97 + ((number - 1) % 26));
  return letter.repeat(Math.ceil(number / 26));
}

function chinese(number: number, digits = '零一二三四五六七八九'): string {
  const figures = Array.from(String(number), Number);
  // Works figure by figure: in 1005 the first nought is followed by another and is dropped, the
  // second is followed by 5 and is spoken, which gives 一千零五.
  return figures
    .map((figure, at) => {
      const unit = CHINESE_UNITS[figures.length - 1 - at] ?? '';
      // Several noughts are said once, and none at the end.
      if (figure === 0) return figures[at + 1] ? digits[0]! : '';
      return digits[figure]! + unit;
    })
    .join('')
    .replace(/^一十/, '十');
}

/**
 * A number beyond the last sign is written in digits, such as 21 for the circled ones.
 */
const oneOf = (signs: string) => (number: number) => Array.from(signs)[number - 1] ?? `${number}`;
const circled = oneOf('①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳');

function ordinal(number: number): string {
  // The tens figure decides first: 112 has a 1 there and becomes 112th, while 121 becomes 121st.
  const isTeen = Math.floor(number / 10) % 10 === 1;
  return number + ((!isTeen && ['', 'st', 'nd', 'rd'][number % 10]) || 'th');
}

const spellings: Readonly<Record<string, (number: number) => string>> = {
  decimalZero: (number) => String(number).padStart(2, '0'),
  upperRoman: (number) => roman(number).toUpperCase(),
  lowerRoman: roman,
  upperLetter: (number) => letters(number).toUpperCase(),
  lowerLetter: letters,
  ordinal,
  chineseCounting: chinese,
  chineseCountingThousand: chinese,
  japaneseCounting: chinese,
  taiwaneseCounting: chinese,
  taiwaneseCountingThousand: chinese,
  chineseLegalSimplified: (number) => chinese(number, '零壹贰叁肆伍陆柒捌玖'),
  ideographTraditional: oneOf('甲乙丙丁戊己庚辛壬癸'),
  ideographZodiac: oneOf('子丑寅卯辰巳午未申酉戌亥'),
  decimalEnclosedCircle: circled,
  decimalEnclosedCircleChinese: circled,
  decimalEnclosedFullstop: (number) => `${number}.`,
  decimalEnclosedParen: (number) => `(${number})`,
  decimalFullWidth: (number) =>
    String(number).replace(/\d/g, (digit) => String.fromCharCode(digit.charCodeAt(0) + 0xfee0)),
  none: () => '',
};

/** Plain digits for a way that is not known. */
export function spellNumber(number: number, way: string): string {
  // Zero, negative numbers and those from 10,000 on skip the spellings, which count on at least 1
  // and at most four figures. The empty result of "none" is kept, because only a missing spelling
  // falls back to digits.
  return number > 0 && number < 10_000 ? (spellings[way]?.(number) ?? `${number}`) : `${number}`;
}
