/** Notebooks, pages and JSON texts hold such data. Keys and tokens are shorter. */
const DATA = /(?<![A-Za-z0-9+/\\])[A-Za-z0-9+/\\]{5000,}={0,2}/g;
const SHOWN = 40;
const LEFT_OUT = /…\[\d+ more characters of data are in the file\]/;

/** Long names, sequences and numbers do not have all of these. */
const isEncoded = (text: string) => /[a-z]/.test(text) && /[A-Z]/.test(text) && /\d/.test(text);

/** A single picture would fill the conversation, and nobody can read it. */
export const withoutData = (line: string): string =>
  line.replace(DATA, (data) =>
    isEncoded(data)
      ? `${data.slice(0, SHOWN)}…[${data.length - SHOWN} more characters of data are in the file]`
      : data,
  );

export function refuseLeftOut(text: string): void {
  if (LEFT_OUT.test(text))
    throw new Error(
      'Data that read_file left out would be lost. Edit only the text beside it, or use the shell.',
    );
}
