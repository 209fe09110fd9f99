/**
 * Builds the extension lists for the file picker from one table, so the lists per kind and the
 * general one cannot drift apart.
 */
const documents = {
  Word: '.docx .doc .odt .rtf',
  Excel: '.xlsx .xls .ods .csv .tsv',
  PPT: '.pptx .ppt .odp',
};
/**
 * The accept attribute wants commas: '.docx .doc' and '.pdf' become '.docx,.doc,.pdf'.
 */
const accept = (...extensions: string[]) => extensions.join(' ').replaceAll(' ', ',');

/** What the file picker offers first. Any other file may be uploaded as well. */
export const libraryUploadAccept = accept(
  ...Object.values(documents),
  '.pdf .txt .md .markdown .json .html .htm',
  '.png .jpg .jpeg .webp .gif .bmp .svg .mp3 .wav .m4a .mp4 .mov .webm .zip',
);

export const uploadFileKinds = [
  { label: '上传 Word 文档', sample: '.docx', accept: accept(documents.Word) },
  { label: '上传 Excel 表格', sample: '.xlsx', accept: accept(documents.Excel) },
  { label: '上传 PPT 幻灯片', sample: '.pptx', accept: accept(documents.PPT) },
  { label: '上传其他文件', sample: '', accept: libraryUploadAccept },
];
