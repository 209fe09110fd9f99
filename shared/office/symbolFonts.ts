/**
 * Fonts that show pictures in place of letters. Documents store such a character by its place in
 * the font, from "!" on; the same picture stands here as a character of its own.
 */
const pictures: Readonly<Record<string, readonly string[]>> = {
  symbol: Array.from(
    '!∀#∃%&∍()*+,−./0123456789:;<=>?≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_‾αβχδεφγηιϕκ' +
      'λμνοπθρστυϖωξψζ{|}~                                 €ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂' +
      '•÷≠≡≈…⏐⎯↵ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓◊〈®©™∑⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪〉∫⌠⎮⌡⎞⎟⎠⎤⎥⎦⎫⎬⎭',
  ),
  wingdings: Array.from(
    '🖉✂✁👓🕭🕮🕯🕿✆🖂🖃📪📫📬📭🗀🗁🗎🗏🗐🗄⌛🖮🖰🖲🖳🖴🖫🖬✇✍🖎✌🖏👍👎☜☞☝☟🖐☺😐☹💣🕱🏳🏱✈☼🌢❄🕆✞🕈✠✡☪☯🕉☸♈♉♊♋♌♍♎♏♐♑♒♓🙰🙵' +
      '●🔾■□□❑❒◆◆◆❖◆⌧⮹⌘🏵🏶🙶🙷▯🄋➀➁➂➃➄➅➆➇➈➉🄌➊➋➌➍➎➏➐➑➒➓🙢🙠🙡🙣🙞🙜🙝🙟·•▪○○○◉🞋○▪□🟁✦★🟋🟏🟓🟑⯐⌖⯎⯏⯑✪✰' +
      '🕐🕑🕒🕓🕔🕕🕖🕗🕘🕙🕚🕛⮰⮱⮲⮳⮴⮵⮶⮷🙪🙫🙕🙔🙗🙖🙐🙑🙒🙓⌫⌦⌫➢⮙⮛⮈➲⮉⮋←→↑↓↖↗↙↘←➔↑↓🡼🡽🡿🡾⇦⇨⇧⇩⬄⇳⬁⬀⬃⬂🢬🢭✗✓☒☑',
  ),
};
const FIRST_PLACE = 0x21;
/** Places stand in this range, where Unicode has no characters of its own. */
const STORED_PLACE = /[\uF020-\uF0FF]/g;

/** The tick boxes of the second picture font. */
const boxes: Readonly<Record<number, string>> = {
  0x4f: '✗',
  0x50: '✓',
  0x51: '☒',
  0x52: '☑',
  0xa3: '□',
};

/** Empty for a picture that has no character. */
export function showSymbol(font: string, place: number): string {
  const code = place & 0xff;
  const name = font.toLowerCase();
  if (name === 'wingdings 2') return boxes[code] ?? '';
  return pictures[name]?.[code - FIRST_PLACE]?.trim() ?? '';
}

export const holdsSymbols = (text: string) => text.search(STORED_PLACE) >= 0;

/** Characters of fonts that are not known stay as they are. */
export function showSymbols(text: string, font: string): string {
  return text.replace(STORED_PLACE, (place) => showSymbol(font, place.charCodeAt(0)) || place);
}
