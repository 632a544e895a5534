import { wordChanges } from '@/lib/textChanges'
import type { RichTextDocument, RichTextNode } from './formats'
import { isTextLine, textOf, withContent, wordsOf } from './mergeBlock'
import { holdsBlocks, idOf } from './mergeBlockIndex'
import { unfoldRun } from './mergeRuns'
import { isSameJson } from './richTextPatch/isSameJson'

/*
 * Backspace at the start of a paragraph makes it the end of the one above, Enter makes two of one. Whoever writes there
 * meanwhile still has the lines as they were. So all versions are parted alike before they are joined, and what somebody
 * has put together is put together again in the end.
 */

type Versions<T> = [base: T, own: T, other: T]

/** A line that is the end of another now: of the first of these that is still there. */
interface United {
  id: string
  hosts: string[]
  /** Spaces that came between the two. */
  gap: RichTextNode[]
}

type IsSent = (id: string, line: RichTextNode) => boolean

/** Anything shorter may also be the end of another word. */
const minTextLength = 3
/** Nobody joins more lines than that by hand, but many are pasted or deleted at once. */
const maxSearched = 20_000

/** `isSent` tells which lines of the other text are just as this writer has sent them. */
export function alignParagraphSplits(
  documents: Versions<RichTextDocument>,
  isSent: IsSent,
): { documents: Versions<RichTextDocument>; united: United[] } {
  const texts = documents.map((document) => new Text(document)) as Versions<Text>
  const [base, own, other] = texts
  function isPast(id: string): boolean {
    const line = other.lines.get(id)
    return !!line && isSent(id, line)
  }
  const united = partUnited(base, [own, other], isPast)
  // What stood at the end of a line that is divided now belongs to its last part.
  for (const [host, id] of [...partDivided(base, own, other, isPast), ...partDivided(base, other, own, isPast)]) {
    for (const { hosts } of united) if (hosts.includes(host)) hosts.splice(hosts.indexOf(host), 0, id)
  }
  united.push(...partUnited(base, [own, other], isPast))
  const places = new Map([...base.lines.keys()].map((id, index) => [id, index]))
  united.sort((one, next) => (places.get(one.id) as number) - (places.get(next.id) as number))
  return { documents: texts.map(({ document }) => document) as Versions<RichTextDocument>, united }
}

/** Puts the lines together that one writer had put together. */
export function rejoinParagraphs<T extends RichTextNode>(node: T, united: readonly United[]): T {
  if (united.length === 0 || !node.content || isTextLine(node)) return node
  const content = node.content.map((child) => rejoinParagraphs(child, united))
  const places = new Map(content.map((child, index) => [idOf(child), index]))
  /** What stands for a line that is gone, or is a part of another now. */
  const heads = new Map<string, string>()
  const gone = new Set<number>()
  for (const { id, hosts, gap } of united) {
    const at = places.get(id)
    if (at === undefined) continue
    const host = hosts.map((name) => places.get(heads.get(name) ?? name)).find((place) => place !== undefined)
    const [line, end] = [content[host ?? at], content[at]] as [RichTextNode, RichTextNode]
    if (host === undefined) for (const name of hosts) heads.set(name, id)
    else if (host !== at && isTextLine(line) && isTextLine(end)) {
      content[host] = withContent(line, [...(line.content ?? []), ...gap, ...(end.content ?? [])])
      heads.set(id, idOf(line) as string)
      gone.add(at)
    }
  }
  return { ...node, content: content.filter((_, index) => !gone.has(index)) }
}

type Parts = [before: string, rest: string]

/** Enter: a writer's new line was the end of the one before it, and still is for the opposite writer. */
function partDivided(
  base: Text,
  writer: Text,
  opposite: Text,
  isPast: (id: string) => boolean,
): [host: string, id: string][] {
  const divided: [string, string][] = []
  for (const line of findMissing(writer, base).reverse()) {
    const { id, host, parts } = line
    const [old, theirs] = [base.lines.get(host), opposite.lines.get(host)]
    const isThere = opposite.lines.has(id)
    if (!old || !(isThere || (theirs && !isPast(host) && !isPast(id)))) continue
    // Nothing of it can have come here.
    if (textOf(writer.lines.get(host) as RichTextNode).includes(textOf(old))) continue
    const cutTheirs = (like: Parts): Parts[] => {
      if (theirs && !isThere) return findCuts(textOf(theirs), like)
      const [before, end] = opposite.partsOf(line, base)
      return [[theirs ? before : like[0], end]]
    }
    // The base may be closer to either of the two.
    const likeWriter = cutTheirs(parts)
    const cuts = [parts, ...likeWriter].flatMap((like) => findCuts(textOf(old), like))
    const ways = cuts.flatMap((cut) => cutTheirs(cut).map((other): Versions<Parts> => [cut, parts, other]))
    function isSure([[, end], [, mine], [, other]]: Versions<Parts>): boolean {
      if (!end.trim() || !other.trim()) return false
      const [isMine, isOthers] = [mine, other].map((text) => holdsMost(text, end))
      return isThere ? !!(isMine || isOthers) : !!(isMine && isOthers) || holdsMost(mine, other)
    }
    const way = findCalmest(ways.filter(isSure))
    if (!way) continue
    base.cut(host, way[0][0].length, { ...old, attrs: { ...old.attrs, blockId: id } })
    if (theirs && !isThere) {
      opposite.cut(host, way[2][0].length, { ...theirs, attrs: { ...theirs.attrs, blockId: id } })
    }
    divided.push([host, id])
  }
  return divided
}

/** Backspace: a line of the base is the end of another one now. */
function partUnited(base: Text, writers: [Text, Text], isPast: (id: string) => boolean): United[] {
  const united: United[] = []
  const missing = writers.map((writer) => new Map(findMissing(base, writer).map((line) => [line.id, line])))
  for (const [id, old] of [...base.lines].reverse()) {
    const lines = missing.map((known) => known.get(id))
    const known = lines[0] ?? lines[1]
    if (!known) continue
    const cutsIn = (index: number, like: Parts): Parts[] => {
      const [writer, line] = [writers[index] as Text, lines[index]]
      if (!line) return writer.lines.has(id) ? [writer.partsOf(known, base)] : []
      if (writer === writers[1] && isPast(line.host)) return []
      const text = textOf(writer.lines.get(line.host) as RichTextNode)
      return findCuts(text, like)
    }
    const [mine, theirs] = lines.map((line = known, index) => cutsIn(index, line.parts)) as [Parts[], Parts[]]
    // Where both have put the same lines together, one is cut like the other: words between them go to the same side.
    const ways = [
      ...mine.flatMap((own) => cutsIn(1, own).map((other): Versions<Parts> => [known.parts, own, other])),
      ...theirs.flatMap((other) => cutsIn(0, other).map((own): Versions<Parts> => [known.parts, own, other])),
    ]

    const way = findCalmest(
      ways.filter((way) => lines.some((line, index) => line && holdsMost((way[index + 1] as Parts)[1], line.parts[1]))),
    )
    if (!way) continue
    // A space that only came between the two is no change of theirs.
    const isTight = !/\s$/.test(known.parts[0]) && !/^\s/.test(known.parts[1])
    const gaps = lines.flatMap((line, index) => {
      const [before, rest] = way[index + 1] as Parts
      const from = isTight ? before.trimEnd().length : before.length
      const to = isTight ? before.length + rest.search(/\S|$/) : from
      return line ? [(writers[index] as Text).cut(line.host, from, old, to)] : []
    })
    const hosts = lines.flatMap((line) => line ?? []).sort((one, next) => next.at - one.at)
    united.unshift({ id, hosts: hosts.map(({ host }) => host), gap: gaps[0] ?? [] })
  }
  return united
}

/** The way in which both changed the fewest parts, and most are alike. */
function findCalmest(ways: readonly Versions<Parts>[]): Versions<Parts> | undefined {
  function weigh([base, own, other]: Versions<Parts>): number {
    const different = [0, 1].filter((part) => own[part] !== other[part])
    const clashing = different.filter((part) => own[part] !== base[part] && other[part] !== base[part])
    // What one has added to one part, the other can't have added to the other part: it would stand there twice.
    const isTwice = [own, other].some((writer, index) =>
      [0, 1].some((part) => {
        const [before, there] = [base[1 - part], [other, own][index]?.[1 - part]] as Parts
        // One of the two parts may be as long as the note, and each of its lines asks.
        if (there === before || writer[part] === base[part]) return false
        return addedWords(base[part] as string, writer[part] as string).some(
          (word) => there.includes(word) && !before.includes(word),
        )
      }),
    )
    return 3 * clashing.length + different.length + (isTwice ? 10 : 0)
  }
  const weights = ways.map(weigh)
  return ways[weights.indexOf(Math.min(...weights))]
}

/** Where a text might be parted that grew from these two, or became them. Spaces may have come or gone there. */
function findCuts(text: string, like: Parts): Parts[] {
  const [start, end] = like.map((part) => part.trim()) as Parts
  const lastWord = start.split(' ').at(-1) as string
  const isCertain = (at: number) =>
    at >= 0 && (end.length >= minTextLength || !isInWord(text, at) || text.slice(0, at).endsWith(lastWord))
  const found = [like, [start, end] as Parts].map((parts) => findParts(text, parts).filter(isCertain))
  const places = found.find(({ length }) => length > 0) ?? followCut(text, like)
  return [...new Set(places)].sort((one, next) => next - one).map((at) => [text.slice(0, at), text.slice(at)])
}

function findParts(text: string, [before, rest]: Parts): number[] {
  if (rest && text.includes(rest)) {
    const ends = [text.lastIndexOf(rest), text.indexOf(rest)]
    return before && text.includes(before) ? [...ends, text.indexOf(before) + before.length] : ends
  }
  if (!before || !text.includes(before)) return []
  const at = text.indexOf(before) + before.length
  return [/^\s/.test(rest) ? at : at + text.slice(at).search(/\S|$/)]
}

/** Where both parts have changed. */
function followCut(text: string, [before, rest]: Parts): number[] {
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

/** Not only a few words that stand everywhere. */
function holdsMost(text: string, earlier: string): boolean {
  const [known, before] = [new Set(readWords(text)), readWords(earlier)]
  const isWhole = earlier.trim().length >= minTextLength && text.includes(earlier.trim())
  return isWhole || before.filter((word) => known.has(word)).length > before.length / 2
}

interface Missing {
  id: string
  /** The last line before it that both texts have, and where it stands. */
  host: string
  at: number
  /** All text from there to this line, and its own. */
  parts: Parts
  between: string[]
}

/** Lines that one text has, and another may have as the end of a line that has changed. */
function findMissing(text: Text, shorter: Text): Missing[] {
  const found: Missing[] = []
  let host: string | undefined
  let at = 0
  let before = ''
  let between: string[] = []
  for (const [id, line] of text.lines) {
    at += 1
    const twin = shorter.lines.get(id)
    if (twin) {
      host = isTextLine(line) && isTextLine(twin) && !isSameJson(line.content, twin.content) ? id : undefined
      before = textOf(line)
      between = [id]
    } else if (host !== undefined && isTextLine(line) && before.length < maxSearched) {
      const rest = textOf(line)
      found.push({ id, host, at, parts: [before, rest], between: [...between] })
      before += rest
      between.push(id)
    }
  }
  return found
}

/** A document and its lines, by their ids. */
class Text {
  lines: Map<string, RichTextNode>

  constructor(public document: RichTextDocument) {
    this.lines = readLines(document)
  }

  /** The same two in a text that has this line, with what is new between them. */
  partsOf({ id, host, between }: Missing, base: Text): Parts {
    const names = [...this.lines.keys()]
    const [from, to] = [names.indexOf(host), names.indexOf(id)]
    const before = names.slice(from === -1 ? to : from, to)
    const known = new Set(between)
    const texts = before
      .filter((name) => known.has(name) || !base.lines.has(name))
      .map((name) => textOf(this.lines.get(name) as RichTextNode))
    return [texts.join(''), textOf(this.lines.get(id) as RichTextNode)]
  }

  /** What stands behind this place of a line becomes one of its own, of the given kind, but for the gap that it gives. */
  cut(id: string, from: number, kind: RichTextNode, to = from): RichTextNode[] {
    const gap = slice(this.lines.get(id) as RichTextNode, from, to)
    function cutIn<T extends RichTextNode>(node: T): T {
      if (!node.content || isTextLine(node) || unfoldRun(node)) return node
      return {
        ...node,
        content: node.content.flatMap((child) =>
          isTextLine(child) && idOf(child) === id
            ? [withContent(child, slice(child, 0, from)), withContent(kind, slice(child, to))]
            : cutIn(child),
        ),
      }
    }
    this.document = cutIn(this.document)
    this.lines = readLines(this.document)
    return gap
  }
}

function readLines(document: RichTextNode): Map<string, RichTextNode> {
  const lines = new Map<string, RichTextNode>()
  function visit(node: RichTextNode): void {
    const id = idOf(node)
    if (holdsBlocks(node) || node.type === 'table' || node.type === 'tableRow') node.content?.forEach(visit)
    else if (id !== undefined && !lines.has(id)) lines.set(id, node)
  }
  visit(document)
  return lines
}

function slice({ content = [] }: RichTextNode, from: number, to = Number.POSITIVE_INFINITY): RichTextNode[] {
  let at = 0
  return content.flatMap((node) => {
    const start = at
    at += node.text?.length ?? 1
    if (node.text === undefined) return start >= from && start < to ? [node] : []
    const text = node.text.slice(Math.max(from - start, 0), Math.max(to - start, 0))
    return text ? [{ ...node, text }] : []
  })
}
