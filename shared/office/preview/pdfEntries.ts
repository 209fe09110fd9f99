/** What a PDF library tells of a form field, a note or a stamp. */
export interface PdfAnnotation {
  readonly subtype?: string;
  readonly annotationFlags?: number;
  readonly fieldName?: string;
  /** What a form says of a field to its reader. */
  readonly alternativeText?: string;
  readonly fieldValue?: unknown;
  readonly password?: boolean;
  readonly checkBox?: boolean;
  readonly radioButton?: boolean;
  readonly exportValue?: string;
  readonly buttonValue?: string | null;
  readonly contentsObj?: { readonly str: string };
}

const HIDDEN = 2;

function valueOf(field: PdfAnnotation): string {
  const { fieldValue, password, checkBox, radioButton } = field;
  if (password) return '';
  if (checkBox) return fieldValue === field.exportValue ? '✓' : '';
  if (radioButton && fieldValue !== field.buttonValue) return '';
  const values = Array.isArray(fieldValue) ? fieldValue : [fieldValue];
  return values.filter((value) => typeof value === 'string').join('、');
}

/** What was entered on a page of a PDF after it was made, a line for each entry. */
export function describePdfEntries(annotations: readonly PdfAnnotation[]): string[] {
  return annotations.flatMap((annotation) => {
    const { subtype, annotationFlags = 0, contentsObj } = annotation;
    if (annotationFlags & HIDDEN || subtype === 'Link' || subtype === 'Popup') return [];
    if (subtype !== 'Widget')
      return contentsObj?.str.trim() ? `批注：${contentsObj.str.trim()}` : [];
    const value = valueOf(annotation).trim();
    const name = annotation.alternativeText?.trim() || annotation.fieldName;
    return value ? `${name}：${value}` : [];
  });
}
