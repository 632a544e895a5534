/*
 * Merges the user's version and another one with their common base, block by block, and reports a
 * conflict where no reliable result is found. The three documents first get the same runs,
 * footnote numbers, table shapes and paragraph splits. Then `RichTextMerge` indexes their blocks
 * by name and rebuilds the tree from the root. While building, it records which blocks were
 * visited, removed, kept or in conflict, and `run` reads these records once the tree is complete.
 * A result that seems to lose or repeat text becomes null, and the caller gets the user's own
 * document.
 */
import { mergeOrder } from '@/lib/mergeOrder'
import type { RichTextDocument, RichTextNode } from './formats'
import {
  containsChanges,
  emptyFootnote,
  hasSameContent,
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
  type Grid,
  idOf,
  indexBlocks,
  isContainer,
  noSpans,
  rootName,
} from './mergeBlockIndex'
import { alignFootnoteNumbers, orderFootnotes } from './mergeFootnotes'
import { restoreMovedBlocks } from './mergeMovedBlocks'
import { foldRuns, runLength, unfoldRun, unfoldRuns } from './mergeRuns'
import { alignParagraphSplits, rejoinParagraphs } from './mergeSplitParagraphs'
import { alignTableShapes } from './mergeTables'
import { toCanonicalForm } from './richTextPatch/canonicalForm'
import { isSameJson } from './richTextPatch/isSameJson'
import { isList, itemTypeOf } from './richTextPatch/operations'

interface MergeResult {
  doc: RichTextDocument
  /** Both versions changed the same block. `doc` is then the user's own one: preserve the other. */
  hasConflicts: boolean
  /** Takes only the conflicting blocks from the other version. null: text was moved into or out of them. */
  mergeOtherBlocks?: () => RichTextDocument | null
}

/**
 * Merges two versions block by block. A block that one version removed and the other changed stays. Blocks are
 * identified by their id: texts stored without ids need `withDerivedIds` first. `sent`: versions that this client has
 * sent without receiving a response; blocks of `other` that equal one of them weren't changed by another user.
 * `readEarlier` returns common versions before the base, newest last, to find blocks that were cut and pasted between
 * two saves.
 */
export function mergeRichText(
  base: RichTextDocument,
  own: RichTextDocument,
  other: RichTextDocument,
  sent: readonly RichTextDocument[] = [],
  readEarlier?: () => readonly RichTextDocument[],
): MergeResult {
  // Everything below compares with this adjusted base, so later steps must not go back to `base`.
  const before = readEarlier ? restoreMovedBlocks(base, own, other, readEarlier) : base
  const getSentVersions = indexSentBlocks(sent)
  const isSent: IsSent = (name, node) => getSentVersions(name).some((known) => isSameJson(known, node))
  // Folding comes first, so that the later steps handle each run of equal blocks as a single
  // block.
  const folded = alignTableShapes(alignFootnoteNumbers(foldRuns([before, own, other])))
  const { documents, joinedLines } = alignParagraphSplits(folded, isSent)
  const merge = new RichTextMerge(...documents, isSent, getSentVersions)
  const merged = merge.run()
  // Relies on object identity: splitting a line replaces the document, while a document without
  // new splits comes back as the same object.
  const hasSplitParagraphs = documents.some((document, index) => document !== folded[index])
  // Has to run before `rejoinParagraphs`, which copies containers: `hasDuplicateText` recognizes
  // unchanged blocks by identity.
  const isValid = merged && !(hasSplitParagraphs && hasDuplicateText(documents, merged))
  const doc = isValid ? orderFootnotes(rejoinParagraphs(merged, joinedLines), [own, other]) : null
  if (doc && merge.conflicting.size === 0) return { doc, hasConflicts: false }
  // The search for moved words waits until the caller asks for the other version. If `doc` is
  // null, the function returns null in either case.
  return { doc: own, hasConflicts: true, mergeOtherBlocks: () => (merge.hasMovedWords() ? null : doc) }
}

/**
 * Whether the result contains text more often than both versions wrote it. Compares pairs of neighbouring words. After
 * paragraphs were split, new text may also appear in a different line of each version; then most new pairs are in both.
 */
function hasDuplicateText(documents: readonly RichTextDocument[], merged: RichTextDocument): boolean {
  // The blocks inside the runs of the base. `unfoldRuns` puts these same objects into the result,
  // so they can be skipped there by identity, just as whole runs are skipped in the three
  // versions.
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

  const [base, own, other, all] = [...documents, merged].map(countPairs) as [Counts, Counts, Counts, Counts]
  const countIn = (counts: Counts, pair: string) => counts.get(pair) ?? 0
  for (const [pair, count] of all) {
    const [before, mine, theirs] = [base, own, other].map((counts) => countIn(counts, pair)) as [number, number, number]
    // Each version may add its own occurrences. With 1 in the base and 2 in each version, up to 1
    // + 1 + 1 = 3 are accepted, and a fourth counts as duplicated.
    if (count > before + Math.max(mine - before, 0) + Math.max(theirs - before, 0)) return true
  }
  const [mine, theirs] = [own, other].map((counts) => [...counts.keys()].filter((pair) => !base.has(pair))) as [
    string[],
    string[],
  ]
  // Catches what the limit above lets through: a new pair that each version wrote once may occur
  // twice there, but here 2 > 1 marks it. Single matches can be chance, so more than half of the
  // new pairs of the version with fewer must be affected: with 4 and 10 new pairs, 3 are enough (6
  // > 4), 2 are not.
  const duplicated = mine.filter((pair) => countIn(all, pair) > Math.max(countIn(own, pair), countIn(other, pair)))
  return duplicated.length > 0 && duplicated.length * 2 > Math.min(mine.length, theirs.length)
}

type Counts = Map<string, number>

/**
 * One block in the three documents. An entry is undefined if that document lacks the block.
 */
interface Versions {
  base: Block | undefined
  own: Block | undefined
  other: Block | undefined
}

type IsSent = (name: string, node: RichTextNode) => boolean
type GetSentVersions = (name: string) => readonly RichTextNode[]

class RichTextMerge {
  private readonly base: Blocks
  private readonly own: Blocks
  private readonly other: Blocks
  /**
   * Names that `build` or `cell` has reached, even if they returned null. `containsAllBlocks` uses
   * it to find text that the tree walk missed.
   */
  private readonly visited = new Set<string>()
  /** Removed in one version, but part of a row, column or table that the other one changed. */
  private readonly keptBlocks = new Set<string>()
  /** Words of removed blocks, and the versions that may have moved them elsewhere. */
  private readonly removals: { words: string[]; versions: Blocks[] }[] = []
  /** New parents of blocks that one version added to a list or quote that the other one has removed. */
  private readonly displaced = new Map<string, string>()
  private readonly displacedAfter = new Map<string, string[]>() // by the block before them
  /** Blocks without children that both versions changed. The result contains the other version. */
  readonly conflicting = new Set<string>()
  /**
   * Set when the versions can't be combined structurally: different kinds of block, a conflict
   * between different types, or table shapes that don't fit. Building goes on regardless, and
   * `run` then discards the result.
   */
  private isAmbiguous = false

  constructor(
    base: RichTextDocument,
    own: RichTextDocument,
    other: RichTextDocument,
    private readonly isSent: IsSent,
    private readonly getSentVersions: GetSentVersions,
  ) {
    const baseIndex = indexBlocks(base)
    this.base = baseIndex.blocks
    this.own = indexBlocks(own, baseIndex).blocks
    this.other = indexBlocks(other, baseIndex).blocks
  }

  /**
   * Returns null if the versions can't be merged reliably. Conflicting blocks alone don't cause
   * that: they are reported in `conflicting`. `findDisplaced` has to run for both versions before
   * `children`, because positions depend on `displaced`.
   */
  run(): RichTextDocument | null {
    this.findDisplaced(this.own, this.other)
    this.findDisplaced(this.other, this.own)
    const content = this.children(rootName)
    if (this.isAmbiguous || !this.containsAllBlocks(this.own) || !this.containsAllBlocks(this.other)) return null
    if (
      this.removals.some(({ words, versions }) =>
        versions.every((version) => this.hasMovedWordsElsewhere(version, words)),
      )
    )
      return null
    return { type: 'doc', content: content.length > 0 ? unfoldRuns(content) : [blankParagraph()] }
  }

  private findVersions(name: string): Versions {
    return { base: this.base.get(name), own: this.own.get(name), other: this.other.get(name) }
  }

  // ---- position of a block ----

  private parentOf(name: string): string {
    // A block that both versions contain follows the one that moved it. If both moved it to
    // different parents, the smaller name wins, so the choice doesn't depend on which version is
    // `own`.
    const { base, own, other } = this.findVersions(name)
    if (!own || !other) return this.displaced.get(name) ?? ((own ?? other ?? base) as Block).parent
    if (own.parent === other.parent || other.parent === base?.parent) return own.parent
    return own.parent === base?.parent || other.parent < own.parent ? other.parent : own.parent
  }

  /**
   * Finds new blocks whose neighbours now live in another container. Example: `version` adds X
   * after A in a list, and the other version has moved A to a second list. X then goes to the
   * second list too, directly after A.
   */
  private findDisplaced(version: Blocks, otherVersion: Blocks): void {
    for (const [container, { node, children = [] }] of version) {
      const isDeleted = this.base.has(container) && !otherVersion.has(container)
      if (container === rootName || !(isDeleted || isList(node))) continue
      let before: string | undefined
      for (const child of children) {
        // A block known to another document serves as an anchor for the new ones after it. It
        // counts if it ends up in a different container, and if both containers are lists or
        // neither is; otherwise the new blocks stay where they are.
        if (this.base.has(child) || otherVersion.has(child)) {
          const parent = this.parentOf(child)
          const target = (otherVersion.get(parent) ?? version.get(parent))?.node
          before = parent !== container && target && isList(target) === isList(node) ? child : undefined
        } else if (before !== undefined) {
          // `before` stays the same for several new blocks in a row, so they are appended in their
          // written order.
          this.displaced.set(child, this.parentOf(before))
          this.displacedAfter.set(before, [...(this.displacedAfter.get(before) ?? []), child])
        }
      }
    }
  }

  /**
   * Builds the children of a container in merged order. Displaced blocks are left out of that
   * order and inserted after their anchor instead, even if the anchor itself yields null.
   */
  private children(container: string): RichTextNode[] {
    const { base, own, other } = this.findVersions(container)
    const isChild = (name: string) => !this.displaced.has(name) && this.parentOf(name) === container
    // A run stands for many blocks, so `mergeOrder` is given its real length as weight. Runs are
    // the same in all versions, so looking them up in `own` is enough.
    const names = mergeOrder(base?.children ?? [], own?.children ?? [], other?.children ?? [], isChild, (name) =>
      runLength(this.own.get(name)?.node),
    )
    const nodes: RichTextNode[] = []
    for (const name of names) {
      for (const each of [name, ...(this.displacedAfter.get(name) ?? [])]) {
        const node = this.build(each)
        if (node) nodes.push(node)
      }
    }
    return nodes
  }

  // ---- content of a block ----

  private build(name: string): RichTextNode | null {
    this.visited.add(name)
    const versions = this.findVersions(name)
    const { base, own, other } = versions
    const { node } = (own ?? other ?? base) as Block
    // No early return: the block is still built from `own`, and `run` rejects the document later.
    if (own && other && kindOf(own.node) !== kindOf(other.node)) this.isAmbiguous = true
    const kind = kindOf(node)
    // `kind` doubles as the name of the method to call, so `leaf` and `container` have to match
    // the strings that `kindOf` returns.
    return kind === 'table' ? this.table(name, versions) : this[kind](name, versions)
  }

  /**
   * Merges a block without mergeable children, or decides whether it stays if a version lacks it.
   * Null means that it is removed.
   */
  private leaf(name: string, { base, own, other }: Versions): RichTextNode | null {
    if (own && other) {
      // If the other version equals something this client sent, nobody else changed it, and `own`
      // already contains everything newer.
      const merged = this.isSent(name, other.node)
        ? own.node
        : (mergeBlock(base?.node, own.node, other.node) ??
          this.mergeWithSentVersion(name, base?.node, own.node, other.node))
      if (!merged) {
        this.conflicting.add(name)
        // `mergeOtherBlocks` can swap in the other version if the type is the same everywhere. A
        // new block has no base to compare with, so its type has to come from `emptyFootnote`;
        // without one, the conflict is ambiguous.
        const type = (base?.node ?? emptyFootnote(own.node))?.type
        if (type !== own.node.type || own.node.type !== other.node.type) this.isAmbiguous = true
      }
      // Both versions made the same change. If it dropped words that each of them added to a
      // different block, the result would contain them twice, so the dropped words are recorded
      // for `run`.
      if (base && merged === own.node && isSameJson(own.node, other.node) && !isSameJson(own.node, base.node)) {
        const remainingWords = new Set(wordsOf(own.node))
        const words = wordsOf(base.node).filter((word) => !remainingWords.has(word))
        this.removals.push({ words, versions: [this.own, this.other] })
      }
      return merged ?? other.node
    }
    const remaining = own ?? other
    // The missing block counts as deleted if the remaining version didn't change it. That includes
    // a block of `other` that merely equals a sent one: the user has deleted it since. A block in
    // `keptBlocks` stays nevertheless.
    const isRemoved =
      isSameJson(base?.node, remaining?.node) || (remaining === other && remaining && this.isSent(name, remaining.node))
    if (remaining && isRemoved && !this.keptBlocks.has(name)) return null
    // The block stays although a version lacks it. Its old words are recorded, since that version
    // may have joined them to another paragraph.
    if (base) {
      const versions = [...(own ? [] : [this.own]), ...(other ? [] : [this.other])]
      this.removals.push({ words: wordsOf(base.node), versions })
    }
    return remaining?.node ?? null
  }

  /** Another user may have changed a version that was sent without a response: it is the merge base then. */
  private mergeWithSentVersion(
    name: string,
    base: RichTextNode | undefined,
    own: RichTextNode,
    other: RichTextNode,
  ): RichTextNode | null {
    const hasArrived = (line: RichTextNode) =>
      hasSameContent(line, other) || (base && containsChanges(base, line, other))
    // Takes the last sent version whose changes `other` already contains, so that the merge
    // doesn't treat the user's own earlier edits as someone else's.
    const sent = this.getSentVersions(name).findLast(hasArrived)
    return sent ? mergeBlock(sent, own, other) : null
  }

  /**
   * Builds the children before deciding whether the container itself stays: one without any
   * content is dropped, whichever version contains it.
   */
  private container(name: string, { base, own, other }: Versions): RichTextNode | null {
    const content = this.children(name)
    const container = mergeBlockAttributes(base?.node, own?.node, other?.node)
    const remaining = own && other ? undefined : (own ?? other)
    if (isItem(container)) {
      // An item that stays because of new content or its check box also keeps its first line.
      const isKept = content.length > 0 || (remaining && !isSameJson(remaining.node.attrs, base?.node.attrs))
      // `leaf` has dropped the first line if it was unchanged. Example: one user deletes a task
      // while another one ticks it. The attributes differ from the base, so the task stays and
      // needs its text back.
      const line = base && remaining && isKept && this.findRemovedLine(remaining.children?.[0], name)
      // Compares by identity, which works because `leaf` returns the node of the remaining version
      // itself.
      if (line && !content.includes(line)) {
        content.unshift(line)
        this.removals.push({ words: wordsOf(line), versions: [remaining === own ? this.other : this.own] })
      }
      // An item has to start with a paragraph, for example if just a nested list is left in it.
      if (content.length > 0 && content[0]?.type !== 'paragraph') content.unshift(blankParagraph())
    }
    if (content.length === 0) return null
    const itemType = itemTypeOf(container)
    return { ...container, content: itemType ? content.map((item) => withItemType(item, itemType)) : content }
  }

  private findRemovedLine(name: string | undefined, item: string): RichTextNode | null {
    // The line may have been moved to another container by now. Restoring it here as well would
    // duplicate it.
    if (name === undefined || this.parentOf(name) !== item) return null
    const { own, other } = this.findVersions(name)
    const line = own && other ? undefined : (own ?? other)
    return line && kindOf(line.node) === 'leaf' ? line.node : null
  }

  /**
   * Merges rows and columns separately, then fills the grid from their combinations. A table that
   * one version deleted stays if the other one changed anything in it, and then with its whole
   * content.
   */
  private table(name: string, versions: Versions): RichTextNode | null {
    const { base, own, other } = versions
    const remaining = own && other ? undefined : (own ?? other)
    if (!own && !other) return null
    if (remaining && base) {
      if (isSameJson(remaining.node, base.node)) return null
      // Without this mark, `leaf` would drop the unchanged blocks of the table, since the other
      // version lacks them.
      this.keepBlockAndChildren(remaining === own ? this.own : this.other, name)
    }
    const shapes = new Set([base, own, other].flatMap((version) => version?.grid?.shape ?? []))
    const hasNoSpans = shapes.size === 1 && shapes.has(noSpans)
    const changed = [own, other].filter((version) => version && !isSameJson(version.node, base?.node))
    // Rows and columns of different shapes can't be matched, so this works as long as no more than
    // one version changed the table.
    if (shapes.size > 1 && changed.length > 1) this.isAmbiguous = true
    const rows = this.mergeLines(name, versions, 'rows')
    const columns = this.mergeLines(name, versions, 'columns')
    const content = rows.flatMap((row) => {
      // If one version adds a row and the other one a column, neither has the cell where they
      // cross. Without spans, null holds its place; with spans, a position without a cell may be
      // covered by another cell, so it is skipped.
      const cells = columns.flatMap((column) => this.cell(cellName(name, row, column)) ?? (hasNoSpans ? [null] : []))
      // New cells take the type of the first existing cell in the row, so that a header row stays
      // uniform.
      const type = cells.find((cell) => cell !== null)?.type ?? 'tableCell'
      const rowIn = (version: Block | undefined) => version?.grid?.rows.get(row)
      const filled = cells.map((cell) => cell ?? toCanonicalForm({ type, content: [blankParagraph()] }))
      return [{ ...mergeBlockAttributes(rowIn(base), rowIn(own), rowIn(other)), content: filled }]
    })
    return content.length > 0 ? { ...mergeBlockAttributes(base?.node, own?.node, other?.node), content } : null
  }

  private cell(name: string): RichTextNode | null {
    this.visited.add(name)
    const { base, own, other } = this.findVersions(name)
    if (!own && !other) return null
    const content = this.children(name)
    return {
      ...mergeBlockAttributes(base?.node, own?.node, other?.node),
      content: content.length > 0 ? content : [blankParagraph()],
    }
  }

  /** A row or column that one version removed stays if the other one changed a cell in it. */
  private mergeLines(table: string, { base, own, other }: Versions, kind: 'rows' | 'columns'): string[] {
    const namesIn = (version: Block | undefined) => [...(version?.grid?.[kind].keys() ?? [])]
    const [before, mine, theirs] = [namesIn(base), namesIn(own), namesIn(other)]
    // Starts with the lines that both versions contain, or with all lines if just one version has
    // the table. The loop then decides about the others.
    const staying = new Set(own && other ? mine.filter((line) => theirs.includes(line)) : [...mine, ...theirs])
    for (const line of [...mine, ...theirs]) {
      if (staying.has(line)) continue
      const version = mine.includes(line) ? this.own : this.other
      const { rows, columns } = (version.get(table) as Block).grid as Grid
      const cells =
        kind === 'rows'
          ? [...columns.values()].map((column) => cellName(table, line, column))
          : [...rows.keys()].map((row) => cellName(table, row, line))
      // A cell that the base lacks counts as an edit if it isn't blank.
      const isEdited = cells.some((cell) => {
        const [node, old] = [version.get(cell)?.node, this.base.get(cell)?.node]
        return node && (old ? !isSameJson(node, old) : !isBlank(node))
      })
      // Drops a line that the base had and that wasn't edited. A line missing from the base is new
      // and stays, even if it is blank.
      if (!isEdited && before.includes(line)) continue
      staying.add(line)
      // The row or column survives as a whole, so its unchanged cells must keep their text too.
      for (const cell of cells) this.keepBlockAndChildren(version, cell)
    }
    return mergeOrder(before, mine, theirs, (line) => staying.has(line))
  }

  private keepBlockAndChildren(version: Blocks, name: string): void {
    this.keptBlocks.add(name)
    const { children = [], grid } = version.get(name) ?? {}
    for (const child of children) this.keepBlockAndChildren(version, child)
    for (const row of grid?.rows.keys() ?? []) {
      for (const column of grid?.columns ?? []) this.keepBlockAndChildren(version, cellName(name, row, column))
    }
  }

  // ---- completeness ----

  private containsAllBlocks(version: Blocks): boolean {
    for (const [name, { node }] of version) {
      if (this.visited.has(name) || kindOf(node) !== 'leaf') continue
      if (this.own.has(name) && this.other.has(name)) return false
      if (!isSameJson(node, this.base.get(name)?.node) && !isBlank(node)) return false
    }
    return true
  }

  /**
   * Whether this version contains the removed words elsewhere. Joined or pasted paragraphs lose their id, so that their
   * text would be duplicated.
   */
  private hasMovedWordsElsewhere(version: Blocks, words: readonly string[]): boolean {
    const gained = this.gainedWords(version)
    const movedWords = new Map<string, number>()
    for (const word of words) {
      // Counts repeated words no more often than they were gained. For the words a, b, a, c and a
      // gain of one a and one b, 2 of 4 were moved, which is just enough.
      const count = movedWords.get(word) ?? 0
      if (count < (gained.get(word) ?? 0)) movedWords.set(word, count + 1)
    }
    const movedCount = [...movedWords.values()].reduce((sum, count) => sum + count, 0)
    return words.length > 0 && movedCount >= words.length / 2
  }

  /** Whether text was moved out of a conflicting block or into it, and would be duplicated or lost in the result. */
  hasMovedWords(): boolean {
    // Counts phrases in the own version minus those in the base, separately for conflicting blocks
    // and the rest. The result takes the former from `other`, so text that the user moved across
    // this border would appear twice or not at all.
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
          add(this.conflicting.has(name) ? inside : outside, phrase, by)
          if (blocks === this.base) add(before, phrase, 1)
        }
      }
    }
    return [...inside].some(([phrase, change]) => {
      const elsewhere = outside.get(phrase) ?? 0
      // Opposite signs mean that a phrase left one side and turned up on the other. With -1 inside
      // and +1 outside, 1 was moved; that is enough if the base had it at most twice.
      const moved = change * elsewhere < 0 ? Math.min(Math.abs(change), Math.abs(elsewhere)) : 0
      return moved > 0 && moved * 2 >= (before.get(phrase) ?? 0)
    })
  }

  /**
   * Cached by the identity of the index, since several removals ask for the same version.
   */
  private readonly gainedByVersion = new Map<Blocks, Map<string, number>>()

  private gainedWords(version: Blocks): Map<string, number> {
    const known = this.gainedByVersion.get(version)
    if (known) return known
    const gained = new Map<string, number>()
    function count(node: RichTextNode | undefined, by: 1 | -1): void {
      for (const word of node ? wordsOf(node) : []) gained.set(word, (gained.get(word) ?? 0) + by)
    }
    const otherVersion = version === this.own ? this.other : this.own
    for (const [name, { node }] of version) {
      const old = this.base.get(name)?.node
      // Blocks that equal the base or the other version gained nothing of their own. Nor did
      // blocks of `other` that this client sent.
      const isShared = [old, otherVersion.get(name)?.node].some((counterpart) => isSameJson(node, counterpart))
      if (kindOf(node) !== 'leaf' || isShared || (version === this.other && this.isSent(name, node))) continue
      // Adds the new words and subtracts the old ones: "red car" changed to "red car red bus"
      // gains one "red" and one "bus". The text of deleted blocks isn't subtracted, so words moved
      // out of them count as gained.
      count(node, 1)
      count(old, -1)
    }
    this.gainedByVersion.set(version, gained)
    return gained
  }
}

const kindOf = (node: RichTextNode) => (node.type === 'table' ? 'table' : isContainer(node) ? 'container' : 'leaf')

const isItem = ({ type }: RichTextNode) => type === 'listItem' || type === 'taskItem'

const blankParagraph = () => toCanonicalForm<RichTextNode>({ type: 'paragraph' })

/** Words, pairs of words, and objects. Single CJK characters are left out, since they occur everywhere. */
function phrasesOf(node: RichTextNode): string[] {
  const { content = [] } = node
  // Descends if a child has content of its own, and otherwise treats the node as one line.
  if (content.some((child) => child.content)) return content.flatMap(phrasesOf)
  const words = wordsOf(node)
  // The last word is paired with an empty string, so a single CJK character still yields a phrase.
  const pairs = words.map((word, index) => `${word} ${words[index + 1] ?? ''}`)
  const objects = content.filter(({ text }) => text === undefined).map((object) => JSON.stringify(object))
  return [...words.filter(({ length }) => length > 1), ...pairs, ...objects]
}

/** One version may have changed the type of the list, and the other one may have added this item. */
function withItemType(item: RichTextNode, type: string): RichTextNode {
  if (item.type === type) return item
  // Copies just the attributes that both item types share; the rest belongs to the old type.
  const { blockId, lineHeight } = item.attrs ?? {}
  return toCanonicalForm({ ...item, type, attrs: { blockId, lineHeight } })
}

/**
 * Builds the index on the first lookup and reuses it. The canonical form makes the nodes
 * comparable with those of the merged versions.
 */
function indexSentBlocks(sent: readonly RichTextDocument[]): GetSentVersions {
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
    // Keeps the order of the sent documents, on which `findLast` in `mergeWithSentVersion`
    // depends.
    if (id) found.set(id, [...(found.get(id) ?? []), node])
    // Rows are walked explicitly, so that the blocks inside table cells are found too.
    if (kindOf(node) !== 'leaf' || node.type === 'tableRow') node.content?.forEach(walk)
  }
  documents.forEach(walk)
  return found
}
