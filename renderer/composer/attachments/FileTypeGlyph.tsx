import { fileExtension } from '../../agent/paths.ts';

/** The letters and the colour of each kind of file; those without letters show lines of text. */
const fileGlyphs: Readonly<Record<string, [letters: string, colour: string]>> = {
  doc: ['W', '#3986ed'],
  docx: ['W', '#3986ed'],
  xls: ['X', '#159769'],
  xlsx: ['X', '#159769'],
  csv: ['X', '#159769'],
  tsv: ['X', '#159769'],
  ppt: ['P', '#eb6337'],
  pptx: ['P', '#eb6337'],
  pdf: ['PDF', '#dc4850'],
  md: ['M', '#13acb5'],
  txt: ['', '#70819d'],
  zip: ['Z', '#ce8b27'],
  rar: ['R', '#ce8b27'],
  json: ['{}', '#9b74de'],
  mp4: ['▶', '#9578ed'],
  mp3: ['♫', '#de8840'],
};

export function FileTypeGlyph({ name }: { name: string }) {
  const [letters, colour] = fileGlyphs[fileExtension(name)] ?? ['', '#6794a8'];
  return (
    <svg viewBox="0 0 16 16" aria-hidden className="size-4 shrink-0">
      <path
        fill={colour}
        d="M3.5 1H10l3.5 3.5v9A1.5 1.5 0 0 1 12 15H3.5A1.5 1.5 0 0 1 2 13.5v-11A1.5 1.5 0 0 1 3.5 1z"
      />
      <path fill="white" fillOpacity=".55" d="M10 1v2.5a1 1 0 0 0 1 1h2.5z" />
      {letters ? (
        <text
          x="7.75"
          y={letters.length > 2 ? 11 : 12}
          textAnchor="middle"
          fontFamily="Arial, sans-serif"
          fontSize={letters.length > 2 ? 5 : 8}
          fontWeight="700"
          fill="white"
        >
          {letters}
        </text>
      ) : (
        <path stroke="white" strokeLinecap="round" d="M4.75 7.5h6M4.75 9.75h6M4.75 12h3.5" />
      )}
    </svg>
  );
}
