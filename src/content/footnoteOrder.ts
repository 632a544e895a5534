import type { RichTextNode } from './formats'

/** Displayed numbers by identifier, starting at 1. */
export type FootnoteOrder = ReadonlyMap<string, number>

export function identifierOf({ attrs }: RichTextNode): string {
  return typeof attrs?.identifier === 'string' || typeof attrs?.identifier === 'number' ? String(attrs.identifier) : ''
}

/** Numbers footnotes by their first reference. Definitions without a reference follow. */
export function computeFootnoteOrder(document: RichTextNode): FootnoteOrder {
  const identifiers = new Set<string>()
  function collect(node: RichTextNode, type: string): void {
    if (node.type === type && identifierOf(node)) identifiers.add(identifierOf(node))
    for (const child of node.content ?? []) collect(child, type)
  }
  collect(document, 'footnoteReference')
  collect(document, 'footnoteDefinition')
  return new Map([...identifiers].map((identifier, index) => [identifier, index + 1]))
}
