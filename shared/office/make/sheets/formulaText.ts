const QUOTED = /("(?:[^"]|"")*"|'(?:[^']|'')*')/;
const LONGEST_FORMULA = 8_192;

const namesIn = (list: string): ReadonlySet<string> => new Set(list.trim().split(/\s+/));

/** In a file, functions that came after 2007 carry a prefix; without it their cell shows #NAME?. */
const laterFunctions = namesIn(`
  ACOT ACOTH AGGREGATE ARABIC ARRAYTOTEXT BASE BETA.DIST BETA.INV BINOM.DIST BINOM.DIST.RANGE
  BINOM.INV BITAND BITLSHIFT BITOR BITRSHIFT BITXOR CEILING.MATH CEILING.PRECISE CHISQ.DIST
  CHISQ.DIST.RT CHISQ.INV CHISQ.INV.RT CHISQ.TEST COMBINA CONCAT CONFIDENCE.NORM CONFIDENCE.T COT
  COTH COVARIANCE.P COVARIANCE.S CSC CSCH DAYS DECIMAL ENCODEURL ERF.PRECISE ERFC.PRECISE
  EXPON.DIST F.DIST F.DIST.RT F.INV F.INV.RT F.TEST FILTERXML FLOOR.MATH FLOOR.PRECISE
  FORECAST.ETS FORECAST.ETS.CONFINT FORECAST.ETS.SEASONALITY FORECAST.ETS.STAT FORECAST.LINEAR
  FORMULATEXT GAMMA GAMMA.DIST GAMMA.INV GAMMALN.PRECISE GAUSS HYPGEOM.DIST IFNA IFS IMCOSH IMCOT
  IMCSC IMCSCH IMSEC IMSECH IMSINH IMTAN ISFORMULA ISOWEEKNUM LOGNORM.DIST LOGNORM.INV MAXIFS
  MINIFS MODE.SNGL NEGBINOM.DIST NORM.DIST NORM.INV NORM.S.DIST NORM.S.INV NUMBERVALUE PDURATION
  PERCENTILE.EXC PERCENTILE.INC PERCENTRANK.EXC PERCENTRANK.INC PERMUTATIONA PHI POISSON.DIST
  QUARTILE.EXC QUARTILE.INC QUERYSTRING RANK.AVG RANK.EQ RRI SEC SECH SHEET SHEETS SKEW.P STDEV.P
  STDEV.S SWITCH T.DIST T.DIST.2T T.DIST.RT T.INV T.INV.2T T.TEST TEXTAFTER TEXTBEFORE TEXTJOIN
  UNICHAR UNICODE VALUETOTEXT VAR.P VAR.S WEBSERVICE WEIBULL.DIST XLOOKUP XMATCH XOR Z.TEST
`);
/** These fill a range or name things themselves. They need records beside the cell, which are not written. */
const unsupportedFunctions = namesIn(`
  BYCOL BYROW CHOOSECOLS CHOOSEROWS DROP EXPAND FILTER GROUPBY HSTACK LAMBDA LET MAKEARRAY MAP
  MODE.MULT MUNIT PIVOTBY RANDARRAY REDUCE SCAN SEQUENCE SORT SORTBY TAKE TEXTSPLIT TOCOL TOROW
  TRIMRANGE UNIQUE VSTACK WRAPCOLS WRAPROWS
`);
const CALL = /(?<![\w.])(?:_xlfn\.)?(?:_xlws\.)?([a-z][a-z\d.]*)(?=\()/gi;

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
  // Only typed formulas may name a cell of their row so.
  if (code.includes('[@')) return 'has [@…]; write the cell itself, such as B2';
  if (/(?:^|[-+*/^&=<>,:])\s*$|^\s*[*/^&=<>,]/.test(code)) return 'is incomplete';
  const unsupported = Array.from(code.matchAll(CALL), ([, name = '']) => name.toUpperCase()).find(
    (name) => unsupportedFunctions.has(name),
  );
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
    piece.replace(CALL, (call, name: string) =>
      laterFunctions.has(name.toUpperCase()) ? `_xlfn.${name.toUpperCase()}` : call,
    );
  return pieces.map((piece, index) => (isCode(index) ? prefixed(piece) : piece)).join('');
}
