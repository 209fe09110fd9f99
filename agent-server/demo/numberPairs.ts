export interface NumberPair {
  label: string;
  value: number;
}

/** A comma before three digits belongs to a number. */
export const SEPARATOR = /[，；;、\n]|,(?!\d{3}(?!\d))/;
const PAIR = /^(?<label>.*?)[\s:：=]*(?<![\d.,-])(?<value>-?\d[\d,]*(?:\.\d+)?)\s*[^\d\s]{0,3}$/;

/** The items of a list such as "一月 120，二月 150" that are a name and a number. */
export function readPairs(text: string): NumberPair[] {
  return text.split(SEPARATOR).flatMap((item) => {
    const { label, value } = PAIR.exec(item.trim().slice(0, 200))?.groups ?? {};
    return label && value ? [{ label, value: Number(value.replaceAll(',', '')) }] : [];
  });
}
