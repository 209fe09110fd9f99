/** A refusal by the error code of WeChat or WeCom. */
export class CodedRefusal extends Error {
  readonly code: number;
  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}
