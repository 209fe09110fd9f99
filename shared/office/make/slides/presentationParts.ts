import { colours, FONT } from '../design.ts';
import type { Revision } from '../reviseParts.ts';

const themeColours = {
  dk1: colours.text,
  lt1: colours.paper,
  dk2: colours.heading,
  lt2: colours.tint,
  ...Object.fromEntries(colours.accents.map((colour, index) => [`accent${index + 1}`, colour])),
  hlink: colours.accents[0],
  folHlink: colours.accents[3],
};

function reviseTheme(xml: string): string {
  const scheme = Object.entries(themeColours).map(
    ([name, colour]) => `<a:${name}><a:srgbClr val="${colour}"/></a:${name}>`,
  );
  return xml
    .replace(/(<a:clrScheme [^>]*>).*?(?=<\/a:clrScheme>)/s, `$1${scheme.join('')}`)
    .replace(/(<a:ea|<a:font script="Hans") typeface="[^"]*"/g, `$1 typeface="${FONT}"`);
}

/** The generator repeats a paragraph's settings before each run, and gives shapes the same number. */
function reviseShapes(xml: string): string {
  let id = 0;
  return xml
    .replace(/(<\/a:r>|<a:br\/>)<a:pPr\b[^>]*>.*?<\/a:pPr>/gs, '$1')
    .replace(/<p:cNvPr id="\d+"/g, () => `<p:cNvPr id="${(id += 1)}"`)
    .replace(/<p:ph\s+idx="\d+"\s+type="title"/g, '<p:ph type="title"')
    .replace(/\s+hasCustomPrompt="1"/g, '')
    .replaceAll('<a:tblPr/>', '<a:tblPr firstRow="1"/>');
}

/** A slide that the user adds is to have its text where the others have theirs. */
function reviseLayout(xml: string): string {
  const anchor = xml.includes('name="节标题"') ? 'ctr' : 'b';
  const insets = 'lIns="0" tIns="0" rIns="0" bIns="0"';
  return xml.replace(
    /(<p:ph\b[^>]*type="(title|body)".*?<a:bodyPr)[^>]*>/gs,
    (_, start: string, type: string) =>
      `${start} ${insets} anchor="${type === 'title' ? anchor : 't'}">`,
  );
}

/** The generator writes a line like a bar, and a third axis that flat charts do not have. */
function reviseChart(xml: string): string {
  return xml
    .replace(/((?:<c:axId [^>]*>\s*){2})<c:axId [^>]*>/g, '$1')
    .replace(/<c:lineChart>.*<\/c:lineChart>/s, (lines) =>
      lines
        .replace('<c:lineChart>', '$&<c:grouping val="standard"/>')
        .replace(/<c:invertIfNegative [^>]*>/g, '')
        .replace(
          /(<c:dLbls>(?:(?!<c:dLbls>).)*<\/c:dLbls>)\s*(<c:marker>.*?<\/c:marker>)/gs,
          '$2$1',
        ),
    );
}

/** The standard names the master of the notes before the slides. */
const revisePresentation = (xml: string): string =>
  xml.replace(
    /(<p:sldIdLst>.*<\/p:sldIdLst>)(<p:notesMasterIdLst>.*<\/p:notesMasterIdLst>)/s,
    '$2$1',
  );

/** `languageOf` looks at single lines, which are too short to tell more than Chinese. */
export const languageRevision = (language: string): Revision => [
  /^ppt\/(?:slides|notesSlides)\/\w+\.xml$/,
  (xml) => xml.replaceAll('lang="en-US"', `lang="${language}"`),
];

export const presentationRevisions: readonly Revision[] = [
  [/^ppt\/theme\/theme1\.xml$/, reviseTheme],
  [/^ppt\/(?:slides|slideLayouts)\/\w+\.xml$/, reviseShapes],
  [/^ppt\/slideLayouts\/\w+\.xml$/, reviseLayout],
  [/^ppt\/charts\/chart\d+\.xml$/, reviseChart],
  [/^ppt\/presentation\.xml$/, revisePresentation],
  // The generator lists a master for each slide, though there is only one.
  [
    /^\[Content_Types]\.xml$/,
    (xml) => xml.replace(/<Override PartName="[^"]*\/slideMaster(?!1\.)\d+\.xml"[^>]*>/g, ''),
  ],
];
