import type { JsonObject } from '../contracts.ts';
import type { Lessons } from './lessons.ts';

/** A row of an engine's table: how to ask a provider that has refused with these words. */
export interface RefusalRule<Habits> {
  refusal: RegExp;
  learn(refused: { words: RegExpExecArray; body: JsonObject; habits: Habits }): Habits;
  /** The reason lies in this conversation, not in the model, so nothing is kept. */
  once?: true;
}

/** Providers differ in what they take, and say so only when they are asked. */
export class AdaptingRequest<Habits extends object> {
  habits: Habits;
  /** The request as it is sent next. */
  text: string;
  #body: JsonObject;
  #learnt: object | undefined;
  readonly #write: (habits: Habits) => JsonObject;
  readonly #rules: readonly RefusalRule<Habits>[];
  readonly #lessons: Lessons;
  readonly #refused = new Set<string>();

  constructor(
    write: (habits: Habits) => JsonObject,
    rules: readonly RefusalRule<Habits>[],
    lessons: Lessons,
    usual: Habits,
  ) {
    this.#write = write;
    this.#rules = rules;
    this.#lessons = lessons;
    this.habits = { ...usual, ...lessons.known };
    this.#body = write(this.habits);
    this.text = JSON.stringify(this.#body);
  }

  /** Follows the first rule that knows the refusal and leads to a request not tried yet. */
  adapt(message: string): boolean {
    this.#refused.add(this.text);
    for (const rule of this.#rules) {
      const words = rule.refusal.exec(message);
      if (!words) continue;
      const learnt = rule.learn({ words, body: this.#body, habits: this.habits });
      const habits = { ...this.habits, ...learnt };
      const body = this.#write(habits);
      const text = JSON.stringify(body);
      if (this.#refused.has(text)) continue;
      this.habits = habits;
      this.#body = body;
      this.text = text;
      if (!rule.once) this.#learnt = { ...this.#learnt, ...learnt };
      return true;
    }
    return false;
  }

  /** Only a change that helped is kept: words can be misread. */
  async accepted(): Promise<void> {
    if (this.#learnt) await this.#lessons.keep(this.#learnt);
  }
}
