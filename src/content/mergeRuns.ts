/*
 * Shortens three versions of a document before a merge by packing neighbouring blocks that are
 * equal in all of them into one node, and unpacks these nodes afterwards. `foldRuns` alternates
 * between collecting equal blocks and skipping to the next position where all versions agree
 * again. The blocks skipped in between remain separate.
 */
import type { RichTextDocument, RichTextNode } from './formats'
import { toCanonicalForm } from './richTextPatch/canonicalForm'
import { isSameJson } from './richTextPatch/isSameJson'

/* Replaces blocks that are equal in all versions with one `run`, so that the merge only takes time for changes. */

type Versions<T> = [base: T, own: T, other: T]

const runType = 'run'
const maxLookahead = 50

/**
 * Example: with A B C in the base and in `other`, and A X C in `own`, all three get run 0 with A
 * and run 1 with C. B or X stays between them.
 */
export function foldRuns(documents: Versions<RichTextDocument>): Versions<RichTextDocument> {
  const blocks = documents.map(({ content = [] }) => content) as Versions<RichTextNode[]>
  const folded: Versions<RichTextNode[]> = [[], [], []]
  const [base, own, other] = blocks
  const positions: Versions<number> = [0, 0, 0]
  for (let count = 0; ; count += 1) {
    const run: RichTextNode[] = []
    while (positions[0] < base.length && areSame(base[positions[0]], own[positions[1]], other[positions[2]])) {
      run.push(own[positions[1]] as RichTextNode)
      for (const version of [0, 1, 2] as const) positions[version] += 1
    }
    // All versions share this one object and its id, so the merge sees an unchanged block.
    const node = { type: runType, attrs: { blockId: `${runType} ${count}` }, content: run }
    // If no common block is near enough, everything up to the end stays unfolded. The merge is
    // slower then, but still complete.
    const next = findNextRun(blocks, positions) ?? (blocks.map(({ length }) => length) as Versions<number>)
    for (const version of [0, 1, 2] as const) {
      if (run.length > 0) folded[version].push(node)
      for (; positions[version] < next[version]; positions[version] += 1) {
        folded[version].push(toCanonicalForm(blocks[version][positions[version]] as RichTextNode))
      }
    }
    if (positions.every((position, version) => position === blocks[version]?.length)) break
  }
  return folded.map((content) => ({ type: 'doc', content })) as Versions<RichTextDocument>
}

export const unfoldRun = (node: RichTextNode) => (node.type === runType ? (node.content as RichTextNode[]) : null)

export function unfoldRuns(blocks: readonly RichTextNode[]): RichTextNode[] {
  return blocks.flatMap((node) => unfoldRun(node) ?? [node])
}

/** The number of blocks that this one represents. */
export const runLength = (node: RichTextNode | undefined) => (node?.type === runType ? (node.content?.length ?? 0) : 1)

/** Finds the next position, within `maxLookahead` blocks, at which all three versions are equal. */
function findNextRun(blocks: Versions<readonly RichTextNode[]>, from: Versions<number>): Versions<number> | null {
  const [base, ...others] = blocks.map((nodes, version) =>
    nodes.slice(from[version], (from[version] as number) + maxLookahead),
  )
  // Positions are relative to `from`, which is why the offsets are added again below. The versions
  // may skip different numbers of blocks.
  const indexesById = others.map((nodes) => new Map(nodes.map((node, position) => [blockIdOf(node), position])))
  for (const [position, node] of (base as RichTextNode[]).entries()) {
    const name = blockIdOf(node)
    const [own, other] = indexesById.map((known) => known.get(name))
    if (name === undefined || own === undefined || other === undefined) continue
    if (areSame(node, others[0]?.[own], others[1]?.[other])) return [from[0] + position, from[1] + own, from[2] + other]
  }
  return null
}

/**
 * Blocks without an id of their own are recognized by their first child.
 */
const blockIdOf = ({ attrs, content }: RichTextNode) => attrs?.blockId ?? content?.[0]?.attrs?.blockId

/**
 * Compares the nodes as they are first, and converts them if that fails. A missing block equals
 * nothing, which ends a run at the end of any version.
 */
function areSame(base: RichTextNode | undefined, ...others: (RichTextNode | undefined)[]): boolean {
  return (
    !!base &&
    others.every((node) => node && (isSameJson(base, node) || isSameJson(toCanonicalForm(base), toCanonicalForm(node))))
  )
}
