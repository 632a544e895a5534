/* Finds passwords and extraction codes in the addresses of embedded pages, and fills them in. */

const names = new Set([
  'password',
  'passwd',
  'pass',
  'pwd',
  'passcode',
  'accesscode',
  'access_code',
  'extractcode',
  'extract_code',
  'code',
  '提取码',
])

/**
 * Finds a password in loose text, such as `x7k2` in `/s/abc pwd: x7k2`. The name must stand at the
 * start or after a separator, so `mypass=1` doesn't match.
 */
const passwordInText =
  /(?:^|[?&#;\s])(?:password|passwd|pass|pwd|passcode|access[_-]?code|extract[_-]?code|提取码)\s*[:=]\s*([^&#;\s]+)/i

const fieldSelector = [
  'input[type="password"]',
  ...['password', 'passcode', 'access-code'].flatMap((word) => [`input[name*="${word}" i]`, `input[id*="${word}" i]`]),
  'input[name="pwd" i]',
  'input[id="pwd" i]',
  'input[autocomplete="current-password"]',
].join(', ')

/**
 * The query comes first, then the fragment read as parameters, then the fragment as loose text.
 * The first usable value wins.
 */
export function detectEmbedPassword({ protocol, searchParams, hash }: URL): string | null {
  if (protocol !== 'http:' && protocol !== 'https:') return null
  const fragment = hash.slice(1)
  return (
    findParameter(searchParams) ??
    findParameter(new URLSearchParams(fragment.replace(/^\?/, ''))) ??
    normalizeEmbedPassword(passwordInText.exec(decodeFragment(fragment))?.[1])
  )
}

function findParameter(parameters: URLSearchParams): string | null {
  for (const [name, value] of parameters) {
    const key = name.toLowerCase()
    // Also compares the name without separators, so `Access-Code` is found as `accesscode`. An
    // unusable value doesn't end the search.
    const password = (names.has(key) || names.has(key.replace(/[\s_-]/g, ''))) && normalizeEmbedPassword(value)
    if (password) return password
  }
  return null
}

/**
 * Gives null for text that is blank, longer than 256 or contains control characters.
 */
function normalizeEmbedPassword(value = ''): string | null {
  const text = value.trim()
  const hasControls = [...text].some((character) => character < ' ' || character === '\x7f')
  return text && text.length <= 256 && !hasControls ? text : null
}

function decodeFragment(fragment: string): string {
  try {
    return decodeURIComponent(fragment)
  } catch {
    // Malformed escapes make decoding throw; the empty text then simply contains no password.
    return ''
  }
}

/**
 * Returns whether the field holds the password afterwards. Only the first match in the document is
 * considered, even if it can't be edited.
 */
export function fillPasswordField(page: Document, password: string): boolean {
  const field = page.querySelector<HTMLInputElement>(fieldSelector)
  // A page in a frame has its own classes, so the setter and the events are taken from its window.
  const { HTMLInputElement, Event } = page.defaultView ?? window
  if (!field || field.disabled || field.readOnly) return false
  if (field.value === password) return true
  // Uses the native setter, because frameworks override the property of the element.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, password)
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
  return true
}
