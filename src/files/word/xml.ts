/* Helpers for reading XML parts of Word files. Element names have no prefix; only direct children are searched. */

export function childrenOf(element: Element | undefined, name: string): Element[] {
  return element ? [...element.children].filter(({ localName }) => localName === name) : []
}

export function childOf(element: Element | undefined, name: string): Element | undefined {
  for (const child of element?.children ?? []) if (child.localName === name) return child
  return undefined
}

export function attributeOf(element: Element | undefined, name: string): string | undefined {
  return element?.getAttribute(`w:${name}`) ?? element?.getAttribute(name) ?? undefined
}

export const valOf = (element: Element | undefined, name: string) => attributeOf(childOf(element, name), 'val')

export function numberFrom(text: string | undefined): number | undefined {
  const value = text?.trim() ? Number(text) : Number.NaN
  return Number.isFinite(value) ? value : undefined
}

export function integerFrom(text: string | undefined): number | undefined {
  const value = numberFrom(text)
  return Number.isInteger(value) ? value : undefined
}

/** Removes undefined properties. Returns undefined if none are left. */
export function omitUndefined<T extends object>(record: T): T | undefined {
  const entries = Object.entries(record).filter(([, value]) => value !== undefined)
  return entries.length > 0 ? (Object.fromEntries(entries) as T) : undefined
}
