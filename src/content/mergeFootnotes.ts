import { computeFootnoteOrder, identifierOf } from './footnoteOrder'
import type { RichTextDocument, RichTextNode } from './formats'
import { isBlank } from './mergeBlock'
import { idOf } from './mergeBlockIndex'
import { unfoldRun } from './mergeRuns'
import { nextNumber, renameInMarkdown } from './passageFootnotes'

/*
 * New footnotes get the first free number, so two users may create different ones with the same number. The later one is
 * renumbered, together with its references. Displayed numbers don't change, since they follow the order in the text.
 */

type Versions<T> = [base: T, own: T, other: T]

/** The position of the first reference to each footnote, by identifier. */
export type Footnotes = Map<string, { line?: unknown; index?: number }>

/** Gives all footnotes of `base` and `own` the numbers that they have in `other`, and new ones a free number. */
export function alignFootnoteNumbers(documents: Versions<RichTextDocument>): Versions<RichTextDocument> {
  const [base, own, other] = documents
  const [known, mine, theirs] = documents.map(readFootnotes) as Versions<Footnotes>
  const [ownNames, otherNames] = [findRenumbered(known, mine), findRenumbered(known, theirs)]
  const former = new Map([...ownNames].map(([before, now]) => [now, before]))
  const taken = new Set<string>()

  function nameOf(identifier: string): string {
    const before = former.get(identifier) ?? identifier
    if (former.has(identifier) || (known.has(identifier) && !ownNames.has(identifier))) {
      return otherNames.get(before) ?? before
    }
    // The server may have received this footnote already, and renumbered it.
    const isNew = (name: string) => !known.has(name) || otherNames.has(name)
    const counterpart = findAt(theirs, mine.get(identifier))
    if (counterpart !== undefined && isNew(counterpart)) return counterpart
    if (!theirs.has(identifier) && !known.has(identifier)) return identifier
    if (taken.size === 0) for (const document of documents) collectIdentifiers(document, taken)
    return nextNumber(taken)
  }

  const names = new Map([...mine.keys()].map((identifier) => [identifier, nameOf(identifier)]))
  for (const [identifier, name] of names) if (identifier === name) names.delete(identifier)
  return [renameFootnotes(base, otherNames), renameFootnotes(own, names), other]
}

/** Finds footnotes that were renumbered: the same position now refers to another number. */
export function findRenumbered(before: Footnotes, now: Footnotes): Map<string, string> {
  const names = new Map<string, string>()
  for (const [identifier, position] of before) {
    if (now.get(identifier)?.line === position.line) continue
    const name = findAt(now, position)
    if (name !== undefined && !before.has(name)) names.set(identifier, name)
  }
  return names
}

function findAt(footnotes: Footnotes, { line, index }: { line?: unknown; index?: number } = {}): string | undefined {
  if (line === undefined) return undefined
  return [...footnotes].find(([, position]) => position.line === line && position.index === index)?.[0]
}

function readFootnotes(document: RichTextDocument): Footnotes {
  const footnotes: Footnotes = new Map()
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
    const words = typeof content === 'string' && { content: renameInMarkdown(content, names) }
    return { ...node, attrs: { ...node.attrs, identifier: name, ...words } }
  }
  return node.content ? { ...node, content: node.content.map((child) => renameFootnotes(child, names)) } : node
}

// ---- order of the footnotes ----

/**
 * Sorts the footnotes at the end of a merged document by their first reference, unless they are in the order of one of
 * its versions.
 */
export function orderFootnotes(merged: RichTextDocument, versions: readonly RichTextDocument[]): RichTextDocument {
  const { content = [] } = merged
  const end = content.findLastIndex((node) => !isDefinition(node) && !isBlank(node)) + 1
  const start = content.findIndex((node, index) => index >= end && isDefinition(node))
  // A blank line stays with the footnote before it. This keeps changes small, and the cursor in its footnote.
  const notes: [RichTextNode, ...RichTextNode[]][] = []
  for (const node of start === -1 ? [] : content.slice(start)) {
    if (isDefinition(node)) notes.push([node])
    else notes.at(-1)?.push(node)
  }
  const found = notes.map(([node]) => identifierOf(node))
  const hasSameOrderAs = ({ content = [] }: RichTextDocument) =>
    found.join('\n') === content.filter(isDefinition).slice(-found.length).map(identifierOf).join('\n')
  if (notes.length < 2 || versions.some(hasSameOrderAs)) return merged
  const order = computeFootnoteOrder(merged)
  const placeOf = ([node]: [RichTextNode, ...RichTextNode[]]) => order.get(identifierOf(node)) ?? order.size + 1
  const sorted = notes.sort((one, other) => placeOf(one) - placeOf(other))
  return { ...merged, content: [...content.slice(0, start), ...sorted.flat()] }
}

const isDefinition = ({ type }: RichTextNode) => type === 'footnoteDefinition'
