/** What Windows calls the keys that have more than a letter or a digit on them. */
const codes = new Map(
  Object.entries({
    backspace: 8,
    tab: 9,
    enter: 13,
    shift: 16,
    ctrl: 17,
    control: 17,
    alt: 18,
    escape: 27,
    esc: 27,
    space: 32,
    pageup: 33,
    pagedown: 34,
    end: 35,
    home: 36,
    left: 37,
    up: 38,
    right: 39,
    down: 40,
    printscreen: 44,
    insert: 45,
    delete: 46,
    win: 91,
    menu: 93,
    '+': 187,
    '=': 187,
    ',': 188,
    '-': 189,
    '.': 190,
  }),
);

function codeOf(name: string): number {
  const key = name.trim().toLowerCase();
  if (/^[a-z\d]$/.test(key)) return key.toUpperCase().charCodeAt(0);
  const [, number] = /^f([1-9]|1\d|2[0-4])$/.exec(key) ?? [];
  const code = number ? 111 + Number(number) : codes.get(key);
  if (code === undefined) throw new Error(`没有名为 ${name} 的按键。`);
  return code;
}

/** Reads a combination such as "Ctrl+Shift+S", in the order in which its keys go down. */
export function keyCodes(combination: string): number[] {
  // The last plus may be the key itself.
  return combination.split(/\+(?=.)/).map(codeOf);
}
