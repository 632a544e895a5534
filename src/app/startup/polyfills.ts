/*
 * Fills gaps in the browser's own functions with small replacements, each installed only if the
 * native one is missing.
 */
import { uuidFromRandomBytes } from '@/lib/randomUuid'

/** Adds functions that are missing in older web views and on pages without HTTPS. */
export function installPolyfills(): void {
  if (typeof Array.prototype.findLast !== 'function') define(Array.prototype, 'findLast', findLast)
  if (typeof crypto.randomUUID !== 'function') define(crypto, 'randomUUID', uuidFromRandomBytes)
  if (typeof URL.canParse !== 'function') define(URL, 'canParse', canParse)
  if (typeof Element.prototype.checkVisibility !== 'function') define(Element.prototype, 'checkVisibility', isVisible)
}

function define(target: object, name: string, value: unknown): void {
  // `enumerable` stays false, so a `for...in` loop over an array doesn't list `findLast`.
  Object.defineProperty(target, name, { value, writable: true, configurable: true })
}

function findLast<T>(
  this: ArrayLike<T>,
  test: (element: T, index: number, list: ArrayLike<T>) => unknown,
  thisArg?: unknown,
): T | undefined {
  if (this === null || this === undefined || typeof test !== 'function') throw new TypeError('Nothing to search')
  // A length of 3 starts at index 2. A length of 0, or one that isn't a number, skips the loop and
  // gives undefined.
  for (let index = Math.trunc(Number(this.length)) - 1; index >= 0; index -= 1) {
    const element = this[index] as T
    if (test.call(thisArg, element, index, this)) return element
  }
  return undefined
}

function canParse(url: string | URL, base?: string | URL): boolean {
  try {
    // The constructor throws if the address can't be parsed, for example a relative one without a
    // base.
    new URL(url, base)
    return true
  } catch {
    return false
  }
}

/** Knows one of the options, which the focus management of dialogs uses. */
function isVisible(this: Element, options?: CheckVisibilityOptions): boolean {
  // An element has no boxes if it or an ancestor has `display: none`.
  if (this.getClientRects().length === 0) return false
  return !options?.checkVisibilityCSS || getComputedStyle(this).visibility === 'visible'
}
