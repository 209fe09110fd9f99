/** An A4 page, measured in points. */
const PAGE = { width: 595, height: 842, margin: 72 };
/**
 * In points. The text size is also the width of one Chinese character, which gives floor(451 / 11)
 * = 41 places in a line.
 */
const SIZE = { title: 18, text: 11 };
/**
 * The distance between baselines, also from the title to the line after it.
 */
const LINE_HEIGHT = 17;
/** How many Chinese characters a line has; others take half a place. */
const PLACES = Math.floor((PAGE.width - 2 * PAGE.margin) / SIZE.text);

/** Every reader of PDF files has, or replaces, this font. */
const FONT = `<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UTF16-H/DescendantFonts[
<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/DW 1000/W[1 95 500]
/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 4>>
/FontDescriptor<</Type/FontDescriptor/FontName/STSong-Light/Flags 6/FontBBox[-25 -254 1000 880]
/ItalicAngle 0/Ascent 880/Descent -120/CapHeight 880/StemV 93>>>>]>>`;

/**
 * The first line is drawn as the title and must fit on one line. There is no second page:
 * baselines start at 752 and the 41st line lies at 72, on the bottom margin.
 */
const agreement = `保密协议（示例）

披露方：示例科技有限公司
接收方：演示设计工作室

鉴于接收方将为披露方的新产品提供包装设计，双方就保密事项约定如下。

第一条　保密信息
保密信息是指披露方以书面、口头或电子形式提供，并标明“保密”或依其性质应当保密的资料，包括尚未发布的产品图、成本、销售计划和顾客资料。
以下信息不属于保密信息：接收方取得时已经公开的；接收方在披露前已经合法持有的；接收方从有权披露的第三方取得的；接收方独立开发的。

第二条　接收方的义务
1. 只为本次包装设计使用保密信息。
2. 只向确有需要的员工提供，并确保他们遵守本协议。参与人员不超过 6 人，名单应提前交给披露方。
3. 不得把保密信息上传到未经披露方书面同意的网络服务。
4. 发现泄露时，应在 24 小时内通知披露方，并采取措施防止扩大。

第三条　期限
保密义务自签署之日起三年内有效。顾客资料的保密义务没有期限。

第四条　资料返还
合作结束或披露方提出要求后 10 天内，接收方应返还或销毁全部资料，并出具书面说明。依法必须留存的副本除外。

第五条　违约责任
接收方违反本协议的，应支付违约金 50000 元；违约金不足以弥补实际损失的，还应赔偿不足部分。

第六条　其他
本协议不授予接收方任何专利、商标或著作权。争议由披露方所在地人民法院管辖。
本协议一式两份，双方签字盖章后生效。

披露方（盖章）：　　　　　　　　　接收方（盖章）：

日期：　　　　　　　　　　　　　　日期：`;

/**
 * The halves match the font above, which gives the codes from 1 to 95 a width of 500 and others
 * 1000. `24 小时` takes 3.5 places.
 */
const placesOf = (text: string) =>
  Array.from(text).reduce((sum, letter) => sum + (letter < '\x7f' ? 0.5 : 1), 0);

/** No line begins with a mark that belongs to the word before it. */
function wrap(paragraph: string): string[] {
  const lines = [''];
  // A run of visible ASCII characters stays together, while any other character, a space included,
  // stands alone. An empty paragraph matches nothing and yields one empty line, which keeps the
  // gap between sections.
  for (const word of paragraph.match(/[\x21-\x7e]+|[\s\S]/gu) ?? []) {
    const line = lines.at(-1) ?? '';
    // A closing mark may exceed the width: after 41 full places a comma still joins the line as
    // the 42nd.
    const isFull = placesOf(line + word) > PLACES && !/^[，。；：、）”]/.test(word);
    if (isFull) lines.push(word);
    else lines[lines.length - 1] = line + word;
  }
  return lines;
}

/**
 * The font's encoding reads big-endian UTF-16, but Buffer writes little-endian, hence the swap:
 * `甲` becomes 7532.
 */
const hex = (text: string) => Buffer.from(text, 'utf16le').swap16().toString('hex');

function drawPage(lines: readonly string[]): string {
  // PDF measures upwards from the bottom of the page, so the first baseline is 842 - 72 - 18 = 752
  // and later ones are lower.
  const top = PAGE.height - PAGE.margin - SIZE.title;
  const drawn = lines.map((line, index) => {
    const isTitle = index === 0;
    const size = isTitle ? SIZE.title : SIZE.text;
    // The title has 8 places of 18 points, 144 in all, so it starts at (595 - 144) / 2 = 225.5.
    const left = isTitle ? (PAGE.width - placesOf(line) * size) / 2 : PAGE.margin;
    return `/F1 ${size} Tf 1 0 0 1 ${left} ${top - index * LINE_HEIGHT} Tm <${hex(line)}> Tj`;
  });
  return `BT\n${drawn.join('\n')}\nET`;
}

/** One page, written out by hand: none of the packages at hand makes PDF files. */
export function makeAgreement(): Buffer {
  // The text is hexadecimal by now and all else is ASCII, so the length of a string equals its
  // bytes. The stream length and the offsets below depend on that.
  const content = drawPage(agreement.split('\n').flatMap(wrap));
  // The position decides the number of an object, counted from 1, and the references between them
  // are written by hand: 3 is the font, 4 the page, 5 its content. Changing the order means
  // changing those too.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[4 0 R]>>',
    FONT,
    `<</Type/Page/Parent 2 0 R/Contents 5 0 R/MediaBox[0 0 ${PAGE.width} ${PAGE.height}]
/Resources<</Font<</F1 3 0 R>>>>>>`,
    `<</Length ${content.length}>>\nstream\n${content}\nendstream`,
  ];
  let file = '%PDF-1.5\n';
  // The offset is taken before the object is appended, so it points at its beginning. Each entry
  // must be exactly 20 bytes long, which is why a space stands before the line break.
  const offsets = objects.map((object, index) => {
    const offset = String(file.length).padStart(10, '0');
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${offset} 00000 n \n`;
  });
  const start = file.length;
  // Counts the free entry 0 as well: 6 for five objects.
  const size = objects.length + 1;
  file += `xref\n0 ${size}\n0000000000 65535 f \n${offsets.join('')}`;
  return Buffer.from(`${file}trailer\n<</Size ${size}/Root 1 0 R>>\nstartxref\n${start}\n%%EOF\n`);
}
