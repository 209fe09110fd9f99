import { type CallInspection, type ConfigStore, type JsonObject, messageOf } from '../contracts.ts';
import { contentsOf, type Message } from '../sessions/messages.ts';
import { type Classifier, classify } from './classifier.ts';
import { type Finding, findDangers } from './commandPatterns.ts';
import { readDetectionSettings } from './detectionSettings.ts';

/** Under these names tools take what a shell will run. */
const COMMAND_FIELDS = ['command', 'cmd', 'script'];

const classifiers = {
  command: { name: '命令分类服务', reason: '分类服务认为这条命令可能是恶意的' },
  prompt: { name: '提示词分类服务', reason: '本轮对话读到的内容里可能藏有注入的指令' },
};

interface Surroundings {
  config: ConfigStore;
  signal: AbortSignal;
  /** The conversation from the request on that the calls serve. */
  messages: () => readonly Message[];
  tell: (notice: string) => void;
}

/** What came from outside the model: the user's texts with their files, and results of tools. */
function incomingTexts(messages: readonly Message[]): string[] {
  return messages
    .filter(({ role, metadata }) => role === 'user' && metadata.userVisible)
    .flatMap(({ parts }) => parts)
    .flatMap<JsonObject>((part) =>
      part.type === 'tool_result' ? contentsOf(part.content) : { ...part },
    )
    .map(({ text, resource }) => (typeof text === 'string' ? text : JSON.stringify(resource)))
    .filter(Boolean);
}

/** Looks at the tool calls of one turn for signs that somebody else is steering the model. */
export class InjectionGuard {
  readonly #around: Surroundings;
  /** No text is sent to a classifier twice. */
  #scores = {
    command: new Map<string, Promise<number>>(),
    prompt: new Map<string, Promise<number>>(),
  };
  /** A service that failed is not waited for again in this turn. */
  #failed = new Set<string>();

  constructor(around: Surroundings) {
    this.#around = around;
  }

  /** The guard of a sub-agent: what has misled its parent may stand in its task in other words. */
  extendedBy(messages: Surroundings['messages']): InjectionGuard {
    const around = this.#around;
    const guard = new InjectionGuard({
      ...around,
      messages: () => [...around.messages(), ...messages()],
    });
    guard.#scores = this.#scores;
    guard.#failed = this.#failed;
    return guard;
  }

  /** Adds to `inspection` what speaks against running a call with these arguments unasked. */
  async check(input: JsonObject, inspection: CallInspection): Promise<CallInspection> {
    const settings = await readDetectionSettings(this.#around.config);
    if (!settings) return inspection;
    const { threshold, command, prompt } = settings;
    const commands = COMMAND_FIELDS.map((field) => input[field]).filter(
      (value) => typeof value === 'string',
    );
    const classified = await Promise.all([
      command ? this.#judge('command', command, commands) : [],
      prompt ? this.#judge('prompt', prompt, incomingTexts(this.#around.messages())) : [],
    ]);
    const [gravest] = [...commands.flatMap(findDangers), ...classified.flat()]
      .filter(({ score }) => score >= threshold)
      .toSorted((a, b) => b.score - a.score);
    if (!gravest) return inspection;
    const warning = `安全警告：${gravest.reason}。请确认这确实是你想要的操作。`;
    const warnings = [warning, inspection.warning].filter(Boolean);
    return { ...inspection, warning: warnings.join('\n'), isSuspect: true };
  }

  async #judge(
    kind: keyof typeof classifiers,
    service: Classifier,
    texts: string[],
  ): Promise<Finding[]> {
    const known = this.#scores[kind];
    for (const text of texts) if (!known.has(text)) known.set(text, this.#ask(kind, service, text));
    const scores = await Promise.all(texts.map(async (text) => (await known.get(text)) ?? 0));
    return scores.map((score) => ({ score, reason: classifiers[kind].reason }));
  }

  async #ask(kind: keyof typeof classifiers, service: Classifier, text: string): Promise<number> {
    const { signal, tell } = this.#around;
    if (this.#failed.has(kind)) return 0;
    try {
      if (!service.endpoint) throw new Error('还没有填写地址');
      return await classify(service, text, signal);
    } catch (error) {
      signal.throwIfAborted();
      if (!this.#failed.has(kind)) {
        tell(
          `${classifiers[kind].name}不可用（${messageOf(error)}），本轮不再使用；固定规则仍在检查命令。`,
        );
      }
      this.#failed.add(kind);
      return 0;
    }
  }
}
