/** Settings that are no texts. The configuration editor sends every value as one. */
const settingKinds: Record<string, 'number' | 'flag'> = {
  NIMBREL_AUTO_COMPACT_THRESHOLD: 'number',
  NIMBREL_AUTO_COMPACT_TOKEN_LIMIT: 'number',
  NIMBREL_AUTO_EFFORT_ENABLED: 'flag',
  NIMBREL_CLI_MIN_PRIORITY: 'number',
  NIMBREL_MAX_TURNS: 'number',
  NIMBREL_RECIPE_ON_FAILURE_TIMEOUT_SECONDS: 'number',
  NIMBREL_RECIPE_RETRY_TIMEOUT_SECONDS: 'number',
  NIMBREL_SLASH_COMMANDS_ENABLED: 'flag',
  NIMBREL_STOP_HOOK_BLOCK_CAP: 'number',
  NIMBREL_TEMPERATURE: 'number',
  NIMBREL_TOOLSHIM: 'flag',
  NIMBREL_TOOL_CALL_CUTOFF: 'number',
  NIMBREL_TOOL_PAIR_SUMMARIZATION: 'flag',
  SECURITY_COMMAND_CLASSIFIER_ENABLED: 'flag',
  SECURITY_PROMPT_CLASSIFIER_ENABLED: 'flag',
  SECURITY_PROMPT_ENABLED: 'flag',
  SECURITY_PROMPT_THRESHOLD: 'number',
};

/** What must hold for a setting to work: a threshold of 80 would switch its check off unseen. */
const fraction = {
  // The type check refuses texts and lists before a comparison could convert them; 0.8 passes, 0
  // and 80 do not.
  holds: (value: unknown) => typeof value === 'number' && value > 0 && value <= 1,
  wanted: '大于 0 且不超过 1 的数',
};
const count = {
  holds: (value: unknown) => typeof value === 'number' && value >= 1,
  wanted: '不小于 1 的数',
};
const rules: Record<string, typeof count> = {
  NIMBREL_AUTO_COMPACT_THRESHOLD: fraction,
  NIMBREL_MAX_TURNS: count,
  NIMBREL_MODE: {
    // Compared exactly: the mode has no kind above, so typedValue neither trims nor lowers it, and
    // 'Auto' is refused.
    holds: (value) => ['approve', 'smart_approve', 'auto'].some((mode) => mode === value),
    wanted: ' approve、smart_approve 或 auto',
  },
  NIMBREL_TOOL_CALL_CUTOFF: count,
  SECURITY_PROMPT_THRESHOLD: fraction,
};

/** The value to store; undefined, for an emptied number or flag, removes the setting. */
export function settingValue(key: string, value: unknown): unknown {
  // Typed first, since the rules want real numbers: for a fraction '0.8' becomes 0.8 and passes,
  // '80' becomes 80 and throws.
  const typed = typedValue(key, value);
  // hasOwn keeps a key such as toString from finding an inherited function in place of a rule.
  const rule = Object.hasOwn(rules, key) ? rules[key] : undefined;
  if (rule && typed !== undefined && !rule.holds(typed)) {
    throw new Error(`${key} 只能是${rule.wanted}。`);
  }
  return typed;
}

function typedValue(key: string, value: unknown): unknown {
  const kind = settingKinds[key];
  if (value === null) return undefined;
  // A text without a kind keeps its spaces and case; a value that is already a number or flag
  // passes through to the rules.
  if (kind === undefined || typeof value !== 'string') return value;
  const text = value.trim().toLowerCase();
  // Must come before the number check, because Number('') is 0 and an emptied field would be
  // stored as zero.
  if (text === '') return undefined;
  if (kind === 'number' && Number.isFinite(Number(text))) return Number(text);
  if (kind === 'flag' && (text === 'true' || text === 'false')) return text === 'true';
  throw new Error(kind === 'number' ? `${key} 需要一个数字。` : `${key} 只能是 true 或 false。`);
}
