import { wordChanges } from '@/lib/textChanges'
import type { RichTextDocument, RichTextNode } from './formats'
import { isTextLine, sliceLine, textOf, withContent, wordsOf } from './mergeBlock'
import { idOf, isContainer } from './mergeBlockIndex'
import { unfoldRun } from './mergeRuns'
import { isSameJson } from './richTextPatch/isSameJson'

/*
 * Users split paragraphs with Enter, and join them with Backspace, while others edit the original ones. Before the
 * merge, all versions get the same splits. Afterwards, `rejoinParagraphs` joins the lines that a user had joined.
 */

type Versions<T> = [base: T, own: T, other: T]

/** A line of the base that a user has joined with an earlier line, its host: the first of `hosts` that still exists. */
interface JoinedLine {
  id: string
  hosts: string[]
  /** Spaces inserted between the two lines. */
  gap: RichTextNode[]
}

type IsSent = (id: string, line: RichTextNode) => boolean

/** Shorter text may also be the end of another word. */
const minTextLength = 3
/** In characters. Longer ranges were pasted or deleted, not joined by hand. */
const maxSearchedLength = 20_000

/** `isSent` returns whether the other version of a line equals one that this client has sent. */
export function alignParagraphSplits(
  documents: Versions<RichTextDocument>,
  isSent: IsSent,
): { documents: Versions<RichTextDocument>; joinedLines: JoinedLine[] } {
  const indexed = documents.map((document) => new IndexedDocument(document)) as Versions<IndexedDocument>
  const [base, own, other] = indexed
  function isUnchangedSinceSent(id: string): boolean {
    const line = other.lines.get(id)
    return !!line && isSent(id, line)
  }
  const joinedLines = splitJoinedLines(base, [own, other], isUnchangedSinceSent)
  // If the line that another one was joined with is split now, it belongs to the last part.
  for (const [host, id] of [
    ...splitDividedLines(base, own, other, isUnchangedSinceSent),
    ...splitDividedLines(base, other, own, isUnchangedSinceSent),
  ]) {
    for (const { hosts } of joinedLines) if (hosts.includes(host)) hosts.splice(hosts.indexOf(host), 0, id)
  }
  joinedLines.push(...splitJoinedLines(base, [own, other], isUnchangedSinceSent))
  const positions = new Map([...base.lines.keys()].map((id, index) => [id, index]))
  joinedLines.sort((one, next) => (positions.get(one.id) as number) - (positions.get(next.id) as number))
  return { documents: indexed.map(({ document }) => document) as Versions<RichTextDocument>, joinedLines }
}

export function rejoinParagraphs<T extends RichTextNode>(node: T, joinedLines: readonly JoinedLine[]): T {
  if (joinedLines.length === 0 || !node.content || isTextLine(node)) return node
  const content = node.content.map((child) => rejoinParagraphs(child, joinedLines))
  const positions = new Map(content.map((child, index) => [idOf(child), index]))
  /** The line that now contains a removed or joined one. */
  const representatives = new Map<string, string>()
  const removed = new Set<number>()
  for (const { id, hosts, gap } of joinedLines) {
    const index = positions.get(id)
    if (index === undefined) continue
    const hostIndex = hosts
      .map((name) => positions.get(representatives.get(name) ?? name))
      .find((index) => index !== undefined)
    const [line, end] = [content[hostIndex ?? index], content[index]] as [RichTextNode, RichTextNode]
    if (hostIndex === undefined) for (const name of hosts) representatives.set(name, id)
    else if (hostIndex !== index && isTextLine(line) && isTextLine(end)) {
      content[hostIndex] = withContent(line, [...(line.content ?? []), ...gap, ...(end.content ?? [])])
      representatives.set(id, idOf(line) as string)
      removed.add(index)
    }
  }
  return { ...node, content: content.filter((_, index) => !removed.has(index)) }
}

/** The text of a line, split in two. */
type Parts = [before: string, rest: string]

/** Undoes Enter: splits a line in all versions where one version has split it. */
function splitDividedLines(
  base: IndexedDocument,
  version: IndexedDocument,
  otherVersion: IndexedDocument,
  isUnchangedSinceSent: (id: string) => boolean,
): [host: string, id: string][] {
  const divided: [string, string][] = []
  for (const line of findMissingLines(version, base).reverse()) {
    const { id, host, parts } = line
    const [old, theirs] = [base.lines.get(host), otherVersion.lines.get(host)]
    const isSeparateLine = otherVersion.lines.has(id)
    if (!old || !(isSeparateLine || (theirs && !isUnchangedSinceSent(host) && !isUnchangedSinceSent(id)))) continue
    // The whole line is still there, so it wasn't split.
    if (textOf(version.lines.get(host) as RichTextNode).includes(textOf(old))) continue
    const splitTheirs = (reference: Parts): Parts[] => {
      if (theirs && !isSeparateLine) return findSplits(textOf(theirs), reference)
      const [before, end] = otherVersion.partsOf(line, base)
      return [[theirs ? before : reference[0], end]]
    }
    // The base may resemble either version more.
    const splitsLikeVersion = splitTheirs(parts)
    const baseSplits = [parts, ...splitsLikeVersion].flatMap((reference) => findSplits(textOf(old), reference))
    const candidates = baseSplits.flatMap((baseSplit) =>
      splitTheirs(baseSplit).map((other): Versions<Parts> => [baseSplit, parts, other]),
    )
    function isPlausible([[, end], [, mine], [, other]]: Versions<Parts>): boolean {
      if (!end.trim() || !other.trim()) return false
      const [isInOwn, isInOther] = [mine, other].map((text) => containsMostOf(text, end))
      return isSeparateLine ? !!(isInOwn || isInOther) : !!(isInOwn && isInOther) || containsMostOf(mine, other)
    }
    const best = findBestSplit(candidates.filter(isPlausible))
    if (!best) continue
    base.splitLine(host, best[0][0].length, { ...old, attrs: { ...old.attrs, blockId: id } })
    if (theirs && !isSeparateLine) {
      otherVersion.splitLine(host, best[2][0].length, { ...theirs, attrs: { ...theirs.attrs, blockId: id } })
    }
    divided.push([host, id])
  }
  return divided
}

/** Undoes Backspace: splits lines that contain a whole later line of the base. */
function splitJoinedLines(
  base: IndexedDocument,
  versions: [IndexedDocument, IndexedDocument],
  isUnchangedSinceSent: (id: string) => boolean,
): JoinedLine[] {
  const joinedLines: JoinedLine[] = []
  const missing = versions.map((version) => new Map(findMissingLines(base, version).map((line) => [line.id, line])))
  for (const [id, old] of [...base.lines].reverse()) {
    const lines = missing.map((known) => known.get(id))
    const known = lines[0] ?? lines[1]
    if (!known) continue
    const splitsIn = (index: number, reference: Parts): Parts[] => {
      const [version, line] = [versions[index] as IndexedDocument, lines[index]]
      if (!line) return version.lines.has(id) ? [version.partsOf(known, base)] : []
      if (version === versions[1] && isUnchangedSinceSent(line.host)) return []
      const text = textOf(version.lines.get(line.host) as RichTextNode)
      return findSplits(text, reference)
    }
    const [mine, theirs] = lines.map((line = known, index) => splitsIn(index, line.parts)) as [Parts[], Parts[]]
    // If both versions have joined the same lines, both are split alike: inserted text goes to the same side.
    const candidates = [
      ...mine.flatMap((own) => splitsIn(1, own).map((other): Versions<Parts> => [known.parts, own, other])),
      ...theirs.flatMap((other) => splitsIn(0, other).map((own): Versions<Parts> => [known.parts, own, other])),
    ]

    const best = findBestSplit(
      candidates.filter((split) =>
        lines.some((line, index) => line && containsMostOf((split[index + 1] as Parts)[1], line.parts[1])),
      ),
    )
    if (!best) continue
    // A space that was only inserted between the two lines doesn't belong to either.
    const isTight = !/\s$/.test(known.parts[0]) && !/^\s/.test(known.parts[1])
    const gaps = lines.flatMap((line, index) => {
      const [before, rest] = best[index + 1] as Parts
      const from = isTight ? before.trimEnd().length : before.length
      const to = isTight ? before.length + rest.search(/\S|$/) : from
      return line ? [(versions[index] as IndexedDocument).splitLine(line.host, from, old, to)] : []
    })
    joinedLines.unshift({ id, hosts: lines.flatMap((line) => line?.host ?? []), gap: gaps[0] ?? [] })
  }
  return joinedLines
}

/** Chooses the split for which both versions changed the fewest parts, and differ least. */
function findBestSplit(candidates: readonly Versions<Parts>[]): Versions<Parts> | undefined {
  function costOf([base, own, other]: Versions<Parts>): number {
    const different = [0, 1].filter((part) => own[part] !== other[part])
    const clashing = different.filter((part) => own[part] !== base[part] && other[part] !== base[part])
    // Text that one version added to the first part, and the other one to the second, would be duplicated.
    const isDuplicated = [own, other].some((version, index) =>
      [0, 1].some((part) => {
        const [before, otherText] = [base[1 - part], [other, own][index]?.[1 - part]] as Parts
        // Only compares added words: a part may be as long as the note, and this runs for each line.
        if (otherText === before || version[part] === base[part]) return false
        return addedWords(base[part] as string, version[part] as string).some(
          (word) => otherText.includes(word) && !before.includes(word),
        )
      }),
    )
    return 3 * clashing.length + different.length + (isDuplicated ? 10 : 0)
  }
  const costs = candidates.map(costOf)
  return candidates[costs.indexOf(Math.min(...costs))]
}

/** Returns the ways to split `text` into parts that correspond to `reference`. Ignores added and removed spaces. */
function findSplits(text: string, reference: Parts): Parts[] {
  const [start, end] = reference.map((part) => part.trim()) as Parts
  const lastWord = start.split(' ').at(-1) as string
  const isCertain = (at: number) =>
    at >= 0 && (end.length >= minTextLength || !isInWord(text, at) || text.slice(0, at).endsWith(lastWord))
  const found = [reference, [start, end] as Parts].map((parts) => findSplitPositions(text, parts).filter(isCertain))
  const positions = found.find(({ length }) => length > 0) ?? findSplitByDiff(text, reference)
  return [...new Set(positions)].sort((one, next) => next - one).map((at) => [text.slice(0, at), text.slice(at)])
}

function findSplitPositions(text: string, [before, rest]: Parts): number[] {
  if (rest && text.includes(rest)) {
    const ends = [text.lastIndexOf(rest), text.indexOf(rest)]
    return before && text.includes(before) ? [...ends, text.indexOf(before) + before.length] : ends
  }
  if (!before || !text.includes(before)) return []
  const at = text.indexOf(before) + before.length
  return [/^\s/.test(rest) ? at : at + text.slice(at).search(/\S|$/)]
}

/** Finds the position by comparison, if both parts have changed. */
function findSplitByDiff(text: string, [before, rest]: Parts): number[] {
  if (before.length + rest.length > 4 * text.length) return []
  const changes = wordChanges(before + rest, text).filter(({ from }) => from < before.length)
  if (changes.some(({ to }) => to > before.length)) return []
  return [changes.reduce((at, { from, to, insert }) => at + insert.length - (to - from), before.length)]
}

const isInWord = (text: string, at: number) => /^[\p{L}\p{N}]{2}$/u.test(text.slice(at - 1, at + 1))

function addedWords(before: string, text: string): string[] {
  const known = new Set(readWords(before))
  return readWords(text).filter((word) => !known.has(word))
}

const readWords = (text: string) => wordsOf({ type: 'text', text })

/** Whether `text` contains `earlier`, or more than half of its words. */
function containsMostOf(text: string, earlier: string): boolean {
  const [known, before] = [new Set(readWords(text)), readWords(earlier)]
  const isWhole = earlier.trim().length >= minTextLength && text.includes(earlier.trim())
  return isWhole || before.filter((word) => known.has(word)).length > before.length / 2
}

interface MissingLine {
  id: string
  /** The last line before it that both texts contain. Its content differs. */
  host: string
  /** The text of the lines from `host` to the one before this (`between`: their ids), and the text of this line. */
  parts: Parts
  between: string[]
}

/** Finds lines that `text` has, and that may be the end of a changed line in `shorter`. */
function findMissingLines(text: IndexedDocument, shorter: IndexedDocument): MissingLine[] {
  const found: MissingLine[] = []
  let host: string | undefined
  let before = ''
  let between: string[] = []
  for (const [id, line] of text.lines) {
    const counterpart = shorter.lines.get(id)
    if (counterpart) {
      host =
        isTextLine(line) && isTextLine(counterpart) && !isSameJson(line.content, counterpart.content) ? id : undefined
      before = textOf(line)
      between = [id]
    } else if (host !== undefined && isTextLine(line) && before.length < maxSearchedLength) {
      const rest = textOf(line)
      found.push({ id, host, parts: [before, rest], between: [...between] })
      before += rest
      between.push(id)
    }
  }
  return found
}

class IndexedDocument {
  lines: Map<string, RichTextNode>

  constructor(public document: RichTextDocument) {
    this.lines = readLines(document)
  }

  /** Like `parts` of the missing line, but in this document, and including lines that `base` lacks. */
  partsOf({ id, host, between }: MissingLine, base: IndexedDocument): Parts {
    const names = [...this.lines.keys()]
    const [from, to] = [names.indexOf(host), names.indexOf(id)]
    const before = names.slice(from === -1 ? to : from, to)
    const known = new Set(between)
    const texts = before
      .filter((name) => known.has(name) || !base.lines.has(name))
      .map((name) => textOf(this.lines.get(name) as RichTextNode))
    return [texts.join(''), textOf(this.lines.get(id) as RichTextNode)]
  }

  /** The second part starts at `to` and takes its type from `template`. Returns the removed content between them. */
  splitLine(id: string, from: number, template: RichTextNode, to = from): RichTextNode[] {
    const gap = sliceLine(this.lines.get(id) as RichTextNode, from, to)
    function splitIn<T extends RichTextNode>(node: T): T {
      if (!node.content || isTextLine(node) || unfoldRun(node)) return node
      return {
        ...node,
        content: node.content.flatMap((child) =>
          isTextLine(child) && idOf(child) === id
            ? [withContent(child, sliceLine(child, 0, from)), withContent(template, sliceLine(child, to))]
            : splitIn(child),
        ),
      }
    }
    this.document = splitIn(this.document)
    this.lines = readLines(this.document)
    return gap
  }
}

function readLines(document: RichTextNode): Map<string, RichTextNode> {
  const lines = new Map<string, RichTextNode>()
  function visit(node: RichTextNode): void {
    const id = idOf(node)
    if (isContainer(node) || node.type === 'table' || node.type === 'tableRow') node.content?.forEach(visit)
    else if (id !== undefined && !lines.has(id)) lines.set(id, node)
  }
  visit(document)
  return lines
}
