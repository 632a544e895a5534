/*
 * Reads the fields of SiYuan nodes whose shape is unknown: a field that is missing or of another
 * type comes back as an empty string, an empty list or undefined. The readers for type, children
 * and properties build on these basic ones, and property values also have their HTML entities
 * decoded.
 */
import { isRecord } from '@/lib/isRecord'

/** A node of a SiYuan document. Fields aren't validated, so read them with the functions below. */
export type SiyuanNode = Readonly<Record<string, unknown>>

const entities: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'", nbsp: '\u00a0' }

export function textIn(node: SiyuanNode | undefined, name: string): string {
  const value = node?.[name]
  return typeof value === 'string' ? value : ''
}

export function numberIn(node: SiyuanNode | undefined, name: string): number | undefined {
  // Without the fallback, a null field would count as 0.
  const value = Number(node?.[name] ?? Number.NaN)
  return Number.isFinite(value) ? value : undefined
}

export function recordIn(node: SiyuanNode | undefined, name: string): SiyuanNode | undefined {
  const value = node?.[name]
  return isRecord(value) ? value : undefined
}

export function listIn(node: SiyuanNode | undefined, name: string): SiyuanNode[] {
  const value = node?.[name]
  return Array.isArray(value) ? value.filter(isRecord) : []
}

export const typeOf = (node: SiyuanNode) => textIn(node, 'Type')

export const childrenOf = (node: SiyuanNode): SiyuanNode[] => listIn(node, 'Children')

export const childOf = (node: SiyuanNode, type: string) => childrenOf(node).find((child) => typeOf(child) === type)

export const propertyOf = (node: SiyuanNode, name: string) => decodeEntities(textIn(recordIn(node, 'Properties'), name))

export function decodeEntities(text: string): string {
  // A single pass, so `&amp;lt;` becomes `&lt;`, not `<`.
  return text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z]+));/gi, (whole, decimal, hex, name) => {
    if (name) return entities[name] ?? whole
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16)
    // `String.fromCodePoint` throws above 0x10ffff, so `&#9999999;` stays as it is, like unknown
    // names.
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })
}
