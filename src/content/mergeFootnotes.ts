import { computeFootnoteOrder, identifierOf } from './footnoteOrder'
import type { RichTextDocument, RichTextNode } from './formats'
import { isBlank } from './mergeBlock'
import { idOf } from './mergeBlockIndex'
import { unfoldRun } from './mergeRuns'
import { renameInMarkdown, takeNextNumber } from './passageFootnotes'

/*
 * New footnotes get the first free number, so two users may create different ones with the same number. The later one
 * is renumbered, together with its references. Displayed numbers don't change: they follow the order in the text.
 */

type Versions<T> = [base: T, own: T, other: T]

/** The position of the first reference to each footnote, by identifier. */
export type FootnotePositions = Map<string, { line?: unknown; index?: number }>

/** Gives all footnotes of `base` and `own` the numbers that they have in `other`, and new ones a free number. */
export function alignFootnoteNumbers(documents: Versions<RichTextDocument>): Versions<RichTextDocument> {
  const [base, own, other] = documents
  const [inBase, inOwn, inOther] = documents.map(readFootnotes) as Versions<FootnotePositions>
  const [ownRenumbering, otherRenumbering] = [findRenumbered(inBase, inOwn), findRenumbered(inBase, inOther)]
  const formerIdentifiers = new Map([...ownRenumbering].map(([before, now]) => [now, before]))
  const usedIdentifiers = new Set<string>()

  function newIdentifierOf(identifier: string): string {
    const before = formerIdentifiers.get(identifier) ?? identifier
    if (formerIdentifiers.has(identifier) || (inBase.has(identifier) && !ownRenumbering.has(identifier))) {
      return otherRenumbering.get(before) ?? before
    }
    // The server may have received this footnote already, and renumbered it.
    const isNew = (name: string) => !inBase.has(name) || otherRenumbering.has(name)
    const counterpart = findByPosition(inOther, inOwn.get(identifier))
    if (counterpart !== undefined && isNew(counterpart)) return counterpart
    if (!inOther.has(identifier) && !inBase.has(identifier)) return identifier
    if (usedIdentifiers.size === 0) for (const document of documents) collectIdentifiers(document, usedIdentifiers)
    return takeNextNumber(usedIdentifiers)
  }

  const names = new Map([...inOwn.keys()].map((identifier) => [identifier, newIdentifierOf(identifier)]))
  for (const [identifier, name] of names) if (identifier === name) names.delete(identifier)
  return [renameFootnotes(base, otherRenumbering), renameFootnotes(own, names), other]
}

/** Finds footnotes that were renumbered: the same position now refers to another number. */
export function findRenumbered(before: FootnotePositions, now: FootnotePositions): Map<string, string> {
  const names = new Map<string, string>()
  for (const [identifier, position] of before) {
    if (now.get(identifier)?.line === position.line) continue
    const name = findByPosition(now, position)
    if (name !== undefined && !before.has(name)) names.set(identifier, name)
  }
  return names
}

function findByPosition(
  footnotes: FootnotePositions,
  { line, index }: { line?: unknown; index?: number } = {},
): string | undefined {
  if (line === undefined) return undefined
  return [...footnotes].find(([, position]) => position.line === line && position.index === index)?.[0]
}

function readFootnotes(document: RichTextDocument): FootnotePositions {
  const footnotes: FootnotePositions = new Map()
  for (const { type, attrs } of document.content ?? []) {
    if (type === 'footnoteDefinition') footnotes.set(String(attrs?.identifier), {})
  }
  function visit(node: RichTextNode, line: string | undefined): void {
    if (unfoldRun(node)) return
    let index = 0
    for (const child of node.content ?? []) {
      if (child.type !== 'footnoteReference') visit(child, idOf(child) ?? line)
      else {
        const identifier = String(child.attrs?.identifier)
        if (footnotes.has(identifier) && !footnotes.get(identifier)?.line) footnotes.set(identifier, { line, index })
        index += 1
      }
    }
  }
  if (footnotes.size > 0) visit(document, undefined)
  return footnotes
}

const isFootnote = ({ type }: RichTextNode) => type === 'footnoteDefinition' || type === 'footnoteReference'

function collectIdentifiers(node: RichTextNode, found: Set<string>): void {
  if (isFootnote(node)) found.add(String(node.attrs?.identifier))
  for (const child of node.content ?? []) collectIdentifiers(child, found)
}

/** Replaces identifiers of footnotes and their references, also inside footnotes, whose content is Markdown. */
export function renameFootnotes<T extends RichTextNode>(node: T, names: ReadonlyMap<string, string>): T {
  if (names.size === 0 || unfoldRun(node)) return node
  if (isFootnote(node)) {
    const { identifier, content } = node.attrs ?? {}
    const name = names.get(String(identifier)) ?? identifier
    const renamedContent = typeof content === 'string' && { content: renameInMarkdown(content, names) }
    return { ...node, attrs: { ...node.attrs, identifier: name, ...renamedContent } }
  }
  return node.content ? { ...node, content: node.content.map((child) => renameFootnotes(child, names)) } : node
}

// ---- order of the footnotes ----

/** Sorts footnotes at the end by their first reference, unless they are in the order of one of the versions. */
export function orderFootnotes(merged: RichTextDocument, versions: readonly RichTextDocument[]): RichTextDocument {
  const { content = [] } = merged
  const end = content.findLastIndex((node) => !isDefinition(node) && !isBlank(node)) + 1
  const start = content.findIndex((node, index) => index >= end && isDefinition(node))
  // A blank line stays with the footnote before it. This keeps changes small, and the cursor in its footnote.
  const footnotes: [RichTextNode, ...RichTextNode[]][] = []
  for (const node of start === -1 ? [] : content.slice(start)) {
    if (isDefinition(node)) footnotes.push([node])
    else footnotes.at(-1)?.push(node)
  }
  const identifiers = footnotes.map(([node]) => identifierOf(node))
  const hasSameOrderAs = ({ content = [] }: RichTextDocument) =>
    identifiers.join('\n') === content.filter(isDefinition).slice(-identifiers.length).map(identifierOf).join('\n')
  if (footnotes.length < 2 || versions.some(hasSameOrderAs)) return merged
  const order = computeFootnoteOrder(merged)
  const rankOf = ([node]: [RichTextNode, ...RichTextNode[]]) => order.get(identifierOf(node)) ?? order.size + 1
  const sorted = footnotes.sort((one, other) => rankOf(one) - rankOf(other))
  return { ...merged, content: [...content.slice(0, start), ...sorted.flat()] }
}

const isDefinition = ({ type }: RichTextNode) => type === 'footnoteDefinition'
