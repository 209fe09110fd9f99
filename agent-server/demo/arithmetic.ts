/**
 * Recognises a text that is nothing but a calculation and works it out by recursive descent.
 * `calculate` filters and normalises the text, then a `Reader` consumes its tokens from the front,
 * so one instance serves one calculation. NaN marks broken input all the way up, and tokens left
 * over at the end also mean that the text is no calculation.
 */
const CALCULATION =
  /^(?:计算|算一下|算|请计算|帮我算一下|what is|calculate|compute)?[\s:：]*([-+\d\s.,()（）*/×÷^%]+?)\s*(?:=|＝|等于多少|等于几|是多少)?\s*[?？。.!！]?$/i;
const DATE = /^\d{4}-\d{1,2}-\d{1,2}$/;

type Operation = (left: number, right: number) => number;

/** Later rows bind more tightly. */
const levels: Record<string, Operation>[] = [
  { '+': (left, right) => left + right, '-': (left, right) => left - right },
  {
    '*': (left, right) => left * right,
    '/': (left, right) => left / right,
    '%': (left, right) => left % right,
  },
];

class Reader {
  readonly #tokens: string[];

  constructor(text: string) {
    this.#tokens = text.match(/\d+(?:\.\d+)?|\.\d+|[-+*/%^()]/g) ?? [];
  }

  get atEnd(): boolean {
    return this.#tokens.length === 0;
  }

  /**
   * The loop stays on its level, so equal operators group from the left: 10 - 4 - 3 gives 3.
   */
  level(index = 0): number {
    const operations = levels[index];
    if (!operations) return this.#signed();
    let value = this.level(index + 1);
    for (;;) {
      const operation = operations[this.#tokens[0] ?? ''];
      if (!operation) return value;
      this.#tokens.shift();
      value = operation(value, this.level(index + 1));
    }
  }

  /**
   * Powers bind before the minus and group from the right: -2 ^ 2 is -4, 2 ^ 3 ^ 2 is 512.
   */
  #signed(): number {
    if (this.#tokens[0] === '-') {
      this.#tokens.shift();
      return -this.#signed();
    }
    const base = this.#single();
    if (this.#tokens[0] !== '^') return base;
    this.#tokens.shift();
    return base ** this.#signed();
  }

  #single(): number {
    const token = this.#tokens.shift();
    // A missing number or a misplaced operator becomes NaN here.
    if (token !== '(') return Number(token ?? Number.NaN);
    const value = this.level();
    return this.#tokens.shift() === ')' ? value : Number.NaN;
  }
}

/** The calculation that makes up the whole text, with its result; nothing for any other text. */
export function calculate(text: string): { expression: string; result: string } | undefined {
  const expression = CALCULATION.exec(text.trim())?.[1]?.trim();
  // A lone -5 has no operator between digits; 2024-5-1 would otherwise come out as 2018.
  if (!expression || !/\d\D*[-+*/×÷^%]\D*\d/.test(expression) || DATE.test(expression)) return;
  const plain = expression
    .replace(/[,\s]/g, '')
    .replace(/×/g, '*')
    .replace(/÷/g, '/')
    .replace(/（/g, '(')
    .replace(/）/g, ')');
  const reader = new Reader(plain);
  const value = reader.level();
  if (Number.isNaN(value) || !reader.atEnd) return;
  // Twelve digits hide binary rounding: 0.1 + 0.2 gives 0.3.
  const result = Number.isFinite(value) ? String(Number(value.toPrecision(12))) : '没有结果';
  return { expression, result };
}
