/** Characters by `KeyboardEvent.code`. Those of letters and digits are in the code itself. */
const charactersByCode: Record<string, string> = {
  Minus: '-',
  Equal: '=',
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backquote: '`',
}

/**
 * `event.key` for comparison with a shortcut, letters in lower case. Keys of another script count by their place on the
 * keyboard: 'ш' and 'ι' are 'i'.
 */
export function getShortcutKey({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  return ((isNonLatinKey(key) && getPhysicalCharacter(code)) || key).toLowerCase()
}

/** Whether the key types a character of another script, such as Cyrillic. Digits and punctuation belong to none. */
export const isNonLatinKey = (key: string) => /[^\p{Script=Latin}\p{Script=Common}]/u.test(key)

/** The character at a key's place on a US keyboard, letters in upper case. undefined for keys without one. */
export function getPhysicalCharacter(code: string): string | undefined {
  return /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? charactersByCode[code]
}
