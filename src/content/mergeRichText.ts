import { mergeOrder } from '@/lib/mergeOrder'
import type { RichTextDocument, RichTextNode } from './formats'
import {
  begunFootnote,
  hasSameContent,
  holdsChanges,
  isBlank,
  isTextLine,
  mergeBlock,
  mergeBlockAttributes,
  wordsOf,
} from './mergeBlock'
import {
  type Block,
  type Blocks,
  cellName,
  evenTable,
  type Grid,
  holdsBlocks,
  idOf,
  readBlocks,
  root,
} from './mergeBlockIndex'
import { alignFootnoteNumbers, orderFootnotes } from './mergeFootnotes'
import { restoreMovedBlocks } from './mergeMovedBlocks'
import { foldRuns, runLength, unfoldRun, unfoldRuns } from './mergeRuns'
import { alignParagraphSplits, rejoinParagraphs } from './mergeSplitParagraphs'
import { alignTableShapes } from './mergeTables'
import { toCanonicalForm } from './richTextPatch/canonicalForm'
import { isSameJson } from './richTextPatch/isSameJson'
import { isList, itemTypeOf } from './richTextPatch/operations'

interface JoinedText {
  doc: RichTextDocument
  /** Both wrote in the same block: the document is the writer's own, and the other's has to be kept beside it. */
  clashes: boolean
  /**
   * Where blocks clash: the other's text with all that the writer has changed in other blocks. null: it isn't clear what
   * belongs together.
   */
  readRest?: () => RichTextDocument | null
}

/**
 * Joins what two writers have made of one rich-text note, block by block: what only one changed, added, moved or removed
 * is taken from that one, and what one removed and the other changed stays, as changed. A paragraph that one divided, made
 * a part of another, gave other looks or corrected in single words, and a table whose cells one has merged, are so with the
 * other's words. Blocks are known by their ids, so texts that are stored without any get theirs first (`withDerivedIds`).
 *
 * `sent` are texts that this writer sent without hearing of them again: what `other` holds as one of them was changed by
 * nobody else. `readEarlier` knows texts that both writers had before the base, the newest at the end: what one of them has
 * cut and put elsewhere since goes there with what the other wrote in it.
 */
export function mergeRichText(
  base: RichTextDocument,
  own: RichTextDocument,
  other: RichTextDocument,
  sent: readonly RichTextDocument[] = [],
  readEarlier?: () => readonly RichTextDocument[],
): JoinedText {
  const before = readEarlier ? restoreMovedBlocks(base, own, other, readEarlier) : base
  const readSent = knowSent(sent)
  const isSent: IsSent = (name, node) => readSent(name).some((known) => isSameJson(known, node))
  const folded = alignTableShapes(alignFootnoteNumbers(foldRuns([before, own, other])))
  const { documents, united } = alignParagraphSplits(folded, isSent)
  const join = new Join(...documents, isSent, readSent)
  const joined = join.run()
  const isParted = documents.some((document, index) => document !== folded[index])
  const isSound = joined && !(isParted && saysTwice(documents, joined))
  const doc = isSound ? orderFootnotes(rejoinParagraphs(joined, united), [own, other]) : null
  if (doc && join.clashing.size === 0) return { doc, clashes: false }
  return { doc: own, clashes: true, readRest: () => (join.hasMovedWords() ? null : doc) }
}

/**
 * Whether words stand there more often than the two have written them. Where lines were parted, one's own new words may also
 * have come back in another line of the other's text: then most that one of them has added is in both.
 */
function saysTwice(documents: readonly RichTextDocument[], joined: RichTextDocument): boolean {
  const unchanged = new Set(documents[0]?.content?.flatMap((node) => unfoldRun(node) ?? []))
  function countPairs({ content = [] }: RichTextDocument): Map<string, number> {
    const counts = new Map<string, number>()
    function count(node: RichTextNode): void {
      if (unchanged.has(node) || unfoldRun(node)) return
      if (!isTextLine(node)) node.content?.forEach(count)
      const words = isTextLine(node) ? wordsOf(node) : []
      for (let at = 1; at < words.length; at += 1) {
        const pair = `${words[at - 1]} ${words[at]}`
        counts.set(pair, (counts.get(pair) ?? 0) + 1)
      }
    }
    content.forEach(count)
    return counts
  }

  const [base, own, other, all] = [...documents, joined].map(countPairs) as [Counts, Counts, Counts, Counts]
  const countIn = (counts: Counts, pair: string) => counts.get(pair) ?? 0
  for (const [pair, count] of all) {
    const [before, mine, theirs] = [base, own, other].map((counts) => countIn(counts, pair)) as [number, number, number]
    if (count > before + Math.max(mine - before, 0) + Math.max(theirs - before, 0)) return true
  }
  const [mine, theirs] = [own, other].map((counts) => [...counts.keys()].filter((pair) => !base.has(pair))) as [
    string[],
    string[],
  ]
  const twice = mine.filter((pair) => countIn(all, pair) > Math.max(countIn(own, pair), countIn(other, pair)))
  return twice.length > 0 && twice.length * 2 > Math.min(mine.length, theirs.length)
}

type Counts = Map<string, number>

/** One block, in the versions that have it. */
interface Versions {
  base: Block | undefined
  own: Block | undefined
  other: Block | undefined
}

type IsSent = (name: string, node: RichTextNode) => boolean
type ReadSent = (name: string) => readonly RichTextNode[]

class Join {
  private readonly base: Blocks
  private readonly own: Blocks
  private readonly other: Blocks
  private readonly seen = new Set<string>()
  /** Removed by one writer, but part of something that the other changed. */
  private readonly kept = new Set<string>()
  /** The words of blocks that somebody removed, and who might have put them elsewhere. */
  private readonly removals: { words: string[]; by: Blocks[] }[] = []
  /** What one writer added to a list or block that the other took apart: it goes with the neighbour before it. */
  private readonly strays = new Map<string, string>()
  private readonly straysBehind = new Map<string, string[]>()
  /** Blocks without others in them that both have changed: they are as the other has them. */
  readonly clashing = new Set<string>()
  private isUnclear = false

  constructor(
    base: RichTextDocument,
    own: RichTextDocument,
    other: RichTextDocument,
    private readonly wasSent: IsSent,
    private readonly readSent: ReadSent,
  ) {
    const reading = readBlocks(base)
    this.base = reading.blocks
    this.own = readBlocks(own, reading).blocks
    this.other = readBlocks(other, reading).blocks
  }

  run(): RichTextDocument | null {
    this.findStrays(this.own, this.other)
    this.findStrays(this.other, this.own)
    const content = this.children(root)
    if (this.isUnclear || !this.isWhole(this.own) || !this.isWhole(this.other)) return null
    if (this.removals.some(({ words, by }) => by.every((writer) => this.hasTakenAlong(writer, words)))) return null
    return { type: 'doc', content: content.length > 0 ? unfoldRuns(content) : [blankParagraph()] }
  }

  private find(name: string): Versions {
    return { base: this.base.get(name), own: this.own.get(name), other: this.other.get(name) }
  }

  // ---- where a block stands ----

  private parentOf(name: string): string {
    const { base, own, other } = this.find(name)
    if (!own || !other) return this.strays.get(name) ?? ((own ?? other ?? base) as Block).parent
    if (own.parent === other.parent || other.parent === base?.parent) return own.parent
    return own.parent === base?.parent || other.parent < own.parent ? other.parent : own.parent
  }

  private findStrays(writer: Blocks, opposite: Blocks): void {
    for (const [container, { node, children = [] }] of writer) {
      const isGone = this.base.has(container) && !opposite.has(container)
      if (container === root || !(isGone || isList(node))) continue
      let before: string | undefined
      for (const child of children) {
        if (this.base.has(child) || opposite.has(child)) {
          const parent = this.parentOf(child)
          const target = (opposite.get(parent) ?? writer.get(parent))?.node
          before = parent !== container && target && isList(target) === isList(node) ? child : undefined
        } else if (before !== undefined) {
          this.strays.set(child, this.parentOf(before))
          this.straysBehind.set(before, [...(this.straysBehind.get(before) ?? []), child])
        }
      }
    }
  }

  private children(container: string): RichTextNode[] {
    const { base, own, other } = this.find(container)
    const isHere = (name: string) => !this.strays.has(name) && this.parentOf(name) === container
    const names = mergeOrder(base?.children ?? [], own?.children ?? [], other?.children ?? [], isHere, (name) =>
      runLength(this.own.get(name)?.node),
    )
    const nodes: RichTextNode[] = []
    for (const name of names) {
      for (const each of [name, ...(this.straysBehind.get(name) ?? [])]) {
        const node = this.build(each)
        if (node) nodes.push(node)
      }
    }
    return nodes
  }

  // ---- what becomes of it ----

  private build(name: string): RichTextNode | null {
    this.seen.add(name)
    const versions = this.find(name)
    const { base, own, other } = versions
    const { node } = (own ?? other ?? base) as Block
    if (own && other && kindOf(own.node) !== kindOf(other.node)) this.isUnclear = true
    const kind = kindOf(node)
    return kind === 'table' ? this.table(name, versions) : this[kind](name, versions)
  }

  private leaf(name: string, { base, own, other }: Versions): RichTextNode | null {
    if (own && other) {
      const joined = this.wasSent(name, other.node)
        ? own.node
        : (mergeBlock(base?.node, own.node, other.node) ?? this.joinOverSent(name, base?.node, own.node, other.node))
      if (!joined) {
        this.clashing.add(name)
        const type = (base?.node ?? begunFootnote(own.node))?.type
        if (type !== own.node.type || own.node.type !== other.node.type) this.isUnclear = true
      }
      if (base && joined === own.node && isSameJson(own.node, other.node) && !isSameJson(own.node, base.node)) {
        const stillThere = new Set(wordsOf(own.node))
        const words = wordsOf(base.node).filter((word) => !stillThere.has(word))
        this.removals.push({ words, by: [this.own, this.other] })
      }
      return joined ?? other.node
    }
    const left = own ?? other
    const isGone = isSameJson(base?.node, left?.node) || (left === other && left && this.wasSent(name, left.node))
    if (left && isGone && !this.kept.has(name)) return null
    if (base) {
      const by = [...(own ? [] : [this.own]), ...(other ? [] : [this.other])]
      this.removals.push({ words: wordsOf(base.node), by })
    }
    return left?.node ?? null
  }

  /** What this writer has sent may have arrived, and got other looks or single other words there. */
  private joinOverSent(
    name: string,
    base: RichTextNode | undefined,
    own: RichTextNode,
    other: RichTextNode,
  ): RichTextNode | null {
    const hasArrived = (line: RichTextNode) => hasSameContent(line, other) || (base && holdsChanges(base, line, other))
    const sent = this.readSent(name).findLast(hasArrived)
    return sent ? mergeBlock(sent, own, other) : null
  }

  private container(name: string, { base, own, other }: Versions): RichTextNode | null {
    const content = this.children(name)
    const shell = mergeBlockAttributes(base?.node, own?.node, other?.node)
    const left = own && other ? undefined : (own ?? other)
    if (isItem(shell)) {
      // An item that stays for what is new in it, or for its tick, keeps the line that says what it is.
      const isWanted = content.length > 0 || (left && !isSameJson(left.node.attrs, base?.node.attrs))
      const line = base && left && isWanted && this.removedLine(left.children?.[0], name)
      if (line && !content.includes(line)) {
        content.unshift(line)
        this.removals.push({ words: wordsOf(line), by: [left === own ? this.other : this.own] })
      }
      if (content.length > 0 && content[0]?.type !== 'paragraph') content.unshift(blankParagraph())
    }
    if (content.length === 0) return null
    const itemType = itemTypeOf(shell)
    return { ...shell, content: itemType ? content.map((item) => asItem(item, itemType)) : content }
  }

  private removedLine(name: string | undefined, item: string): RichTextNode | null {
    if (name === undefined || this.parentOf(name) !== item) return null
    const { own, other } = this.find(name)
    const line = own && other ? undefined : (own ?? other)
    return line && kindOf(line.node) === 'leaf' ? line.node : null
  }

  private table(name: string, versions: Versions): RichTextNode | null {
    const { base, own, other } = versions
    const left = own && other ? undefined : (own ?? other)
    if (!own && !other) return null
    if (left && base) {
      if (isSameJson(left.node, base.node)) return null
      this.keep(left === own ? this.own : this.other, name)
    }
    const shapes = new Set([base, own, other].flatMap((version) => version?.grid?.shape ?? []))
    const isEven = shapes.size === 1 && shapes.has(evenTable)
    const changed = [own, other].filter((version) => version && !isSameJson(version.node, base?.node))
    if (shapes.size > 1 && changed.length > 1) this.isUnclear = true
    const rows = this.lines(name, versions, 'rows')
    const columns = this.lines(name, versions, 'columns')
    const content = rows.flatMap((row) => {
      const cells = columns.flatMap((column) => this.cell(cellName(name, row, column)) ?? (isEven ? [null] : []))
      const type = cells.find((cell) => cell !== null)?.type ?? 'tableCell'
      const rowIn = (version: Block | undefined) => version?.grid?.rows.get(row)
      const filled = cells.map((cell) => cell ?? toCanonicalForm({ type, content: [blankParagraph()] }))
      return [{ ...mergeBlockAttributes(rowIn(base), rowIn(own), rowIn(other)), content: filled }]
    })
    return content.length > 0 ? { ...mergeBlockAttributes(base?.node, own?.node, other?.node), content } : null
  }

  private cell(name: string): RichTextNode | null {
    this.seen.add(name)
    const { base, own, other } = this.find(name)
    if (!own && !other) return null
    const content = this.children(name)
    return {
      ...mergeBlockAttributes(base?.node, own?.node, other?.node),
      content: content.length > 0 ? content : [blankParagraph()],
    }
  }

  /** A row or column that one writer removed stays, whole, if the other wrote into it. */
  private lines(table: string, { base, own, other }: Versions, kind: 'rows' | 'columns'): string[] {
    const namesIn = (version: Block | undefined) => [...(version?.grid?.[kind].keys() ?? [])]
    const [before, mine, theirs] = [namesIn(base), namesIn(own), namesIn(other)]
    const staying = new Set(own && other ? mine.filter((line) => theirs.includes(line)) : [...mine, ...theirs])
    for (const line of [...mine, ...theirs]) {
      if (staying.has(line)) continue
      const writer = mine.includes(line) ? this.own : this.other
      const { rows, columns } = (writer.get(table) as Block).grid as Grid
      const cells =
        kind === 'rows'
          ? [...columns.values()].map((column) => cellName(table, line, column))
          : [...rows.keys()].map((row) => cellName(table, row, line))
      const isWritten = cells.some((cell) => {
        const [node, old] = [writer.get(cell)?.node, this.base.get(cell)?.node]
        return node && (old ? !isSameJson(node, old) : !isBlank(node))
      })
      if (!isWritten && before.includes(line)) continue
      staying.add(line)
      for (const cell of cells) this.keep(writer, cell)
    }
    return mergeOrder(before, mine, theirs, (line) => staying.has(line))
  }

  private keep(writer: Blocks, name: string): void {
    this.kept.add(name)
    const { children = [], grid } = writer.get(name) ?? {}
    for (const child of children) this.keep(writer, child)
    for (const row of grid?.rows.keys() ?? []) {
      for (const column of grid?.columns ?? []) this.keep(writer, cellName(name, row, column))
    }
  }

  // ---- whether nothing went astray ----

  private isWhole(writer: Blocks): boolean {
    for (const [name, { node }] of writer) {
      if (this.seen.has(name) || kindOf(node) !== 'leaf') continue
      if (this.own.has(name) && this.other.has(name)) return false
      if (!isSameJson(node, this.base.get(name)?.node) && !isBlank(node)) return false
    }
    return true
  }

  /** Paragraphs that are joined, or cut and pasted, leave their ids behind: their words would stand there twice. */
  private hasTakenAlong(writer: Blocks, words: readonly string[]): boolean {
    const gained = this.gainedWords(writer)
    const found = new Map<string, number>()
    for (const word of words) {
      const count = found.get(word) ?? 0
      if (count < (gained.get(word) ?? 0)) found.set(word, count + 1)
    }
    const taken = [...found.values()].reduce((sum, count) => sum + count, 0)
    return words.length > 0 && taken >= words.length / 2
  }

  /**
   * What the writer has taken out of a clashing block, and put elsewhere, would stand in the text twice, and what they have
   * brought there from elsewhere nowhere. Phrases that the text is full of tell nothing.
   */
  hasMovedWords(): boolean {
    const [before, inside, outside] = [new Map<string, number>(), new Map<string, number>(), new Map<string, number>()]
    const add = (counts: Map<string, number>, phrase: string, by: number) =>
      counts.set(phrase, (counts.get(phrase) ?? 0) + by)
    for (const [blocks, by] of [
      [this.base, -1],
      [this.own, 1],
    ] as const) {
      for (const [name, { node }] of blocks) {
        if (kindOf(node) !== 'leaf') continue
        for (const phrase of phrasesOf(node)) {
          add(this.clashing.has(name) ? inside : outside, phrase, by)
          if (blocks === this.base) add(before, phrase, 1)
        }
      }
    }
    return [...inside].some(([phrase, change]) => {
      const elsewhere = outside.get(phrase) ?? 0
      const moved = change * elsewhere < 0 ? Math.min(Math.abs(change), Math.abs(elsewhere)) : 0
      return moved > 0 && moved * 2 >= (before.get(phrase) ?? 0)
    })
  }

  private readonly gained = new Map<Blocks, Map<string, number>>()

  private gainedWords(writer: Blocks): Map<string, number> {
    const known = this.gained.get(writer)
    if (known) return known
    const gained = new Map<string, number>()
    function count(node: RichTextNode | undefined, by: 1 | -1): void {
      for (const word of node ? wordsOf(node) : []) gained.set(word, (gained.get(word) ?? 0) + by)
    }
    const opposite = writer === this.own ? this.other : this.own
    for (const [name, { node }] of writer) {
      const old = this.base.get(name)?.node
      const isShared = [old, opposite.get(name)?.node].some((twin) => isSameJson(node, twin))
      if (kindOf(node) !== 'leaf' || isShared || (writer === this.other && this.wasSent(name, node))) continue
      count(node, 1)
      count(old, -1)
    }
    this.gained.set(writer, gained)
    return gained
  }
}

const kindOf = (node: RichTextNode) => (node.type === 'table' ? 'table' : holdsBlocks(node) ? 'container' : 'leaf')

const isItem = ({ type }: RichTextNode) => type === 'listItem' || type === 'taskItem'

const blankParagraph = () => toCanonicalForm<RichTextNode>({ type: 'paragraph' })

/** Words, pairs of them, and what else stands among them. A single sign, as in Chinese, may come from anywhere. */
function phrasesOf(node: RichTextNode): string[] {
  const { content = [] } = node
  if (content.some((child) => child.content)) return content.flatMap(phrasesOf)
  const words = wordsOf(node)
  const pairs = words.map((word, index) => `${word} ${words[index + 1] ?? ''}`)
  const others = content.filter(({ text }) => text === undefined).map((sign) => JSON.stringify(sign))
  return [...words.filter(({ length }) => length > 1), ...pairs, ...others]
}

/** Lists change their kind with all their items, and the other writer may have added one. */
function asItem(item: RichTextNode, type: string): RichTextNode {
  if (item.type === type) return item
  const { blockId, lineHeight } = item.attrs ?? {}
  return toCanonicalForm({ ...item, type, attrs: { blockId, lineHeight } })
}

function knowSent(sent: readonly RichTextDocument[]): ReadSent {
  let blocks: Map<string, RichTextNode[]> | undefined
  return (name) => {
    if (sent.length === 0) return []
    blocks ??= collectBlocks(sent.map(toCanonicalForm))
    return blocks.get(name) ?? []
  }
}

function collectBlocks(documents: readonly RichTextNode[]): Map<string, RichTextNode[]> {
  const found = new Map<string, RichTextNode[]>()
  function walk(node: RichTextNode): void {
    const id = idOf(node)
    if (id) found.set(id, [...(found.get(id) ?? []), node])
    if (kindOf(node) !== 'leaf' || node.type === 'tableRow') node.content?.forEach(walk)
  }
  documents.forEach(walk)
  return found
}
