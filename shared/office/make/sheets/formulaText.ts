const QUOTED = /("(?:[^"]|"")*"|'(?:[^']|'')*')/;
const LONGEST_FORMULA = 8_192;

/** In a file, functions that came after 2007 carry a prefix; without it their cell shows #NAME?. */
const LATER_FUNCTION =
  /(?<![\w.])(?:CONCAT|DAYS|IFNA|IFS|ISOWEEKNUM|MAXIFS|MINIFS|MODE\.SNGL|(?:PERCENTILE|QUARTILE)\.(?:INC|EXC)|RANK\.(?:EQ|AVG)|(?:STDEV|VAR)\.[PS]|SWITCH|TEXTAFTER|TEXTBEFORE|TEXTJOIN|XLOOKUP|XMATCH|XOR)(?=\()/gi;
/** These need records beside the cell, which are not written. */
const UNSUPPORTED = /(?<![\w.])(FILTER|LAMBDA|LET|SEQUENCE|SORT|SORTBY|UNIQUE)\(/i;

function isBalanced(code: string): boolean {
  let depth = 0;
  for (const [bracket] of code.matchAll(/[()]/g)) {
    depth += bracket === '(' ? 1 : -1;
    if (depth < 0) return false;
  }
  return depth === 0;
}

function findFault(code: string): string | undefined {
  const stray = /["'|\\（），：；“”＋－＊／＝×÷]/.exec(code)?.[0];
  if (stray) return `has a stray ${stray}`;
  if (/;/.test(code.replace(/\{[^}]*\}/g, ''))) return 'needs commas between arguments';
  if (!isBalanced(code)) return 'has unbalanced brackets';
  if (/(?:^|[-+*/^&=<>,:])\s*$|^\s*[*/^&=<>,]/.test(code)) return 'is incomplete';
  const unsupported = UNSUPPORTED.exec(code)?.[1];
  return unsupported && `uses ${unsupported}, which cannot be written; use other functions`;
}

/**
 * "=SUM(A1:A3)" as a file stores it. One formula that Excel cannot read makes it call the whole
 * workbook damaged, so the usual slips fail here.
 */
export function storedFormula(formula: string, cell: string): string {
  const pieces = formula.slice(1).split(QUOTED);
  const isCode = (index: number) => index % 2 === 0;
  const code = pieces.map((piece, index) => (isCode(index) ? piece : 'x')).join('');
  const fault = formula.length > LONGEST_FORMULA ? 'is too long' : findFault(code);
  if (fault) {
    throw new Error(`The formula in ${cell} ${fault}. If it is meant as text, put ' before it.`);
  }
  const prefixed = (piece: string) =>
    piece.replace(LATER_FUNCTION, (name) => `_xlfn.${name.toUpperCase()}`);
  return pieces.map((piece, index) => (isCode(index) ? prefixed(piece) : piece)).join('');
}
