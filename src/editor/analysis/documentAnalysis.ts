/*
 * Turns a stored document into plain text, outline and counts in one recursive walk that also adds
 * up node sizes to get heading positions. For repeated analysis, `diffBlocks` describes the step
 * from one block list to the next, and the incremental analyzer applies such steps to its own
 * copy. Both sides have to start from an empty list, and no step may be skipped or reordered, or
 * the indexes no longer fit.
 */
import type { RichTextNode } from '@/content/formats'
import { leafText, nodeKindOf } from '@/content/nodeKinds'
import { countText, type TextCounts } from '@/lib/countText'
import type { DocumentHeading } from '../saveContract'

export interface DocumentAnalysis {
  plainText: string
  headings: DocumentHeading[]
  stats: TextCounts
}

/** `removed` blocks from index `from` on were replaced by `blocks`. */
export interface BlockChange {
  from: number
  removed: number
  blocks: RichTextNode[]
}

/** Text, outline and counts of a stored document. Positions are ProseMirror positions, as in the editor. */
export function analyzeTiptapDoc(document: RichTextNode): DocumentAnalysis {
  const blocks: string[] = []
  const headings: DocumentHeading[] = []

  function visit(node: RichTextNode, position: number): { size: number; text: string } {
    if (node.type === 'text') return { size: node.text?.length ?? 0, text: node.text ?? '' }
    const kind = nodeKindOf(node.type)
    if (kind?.holds === 'nothing') {
      const text = leafText(node.type, node.attrs)
      if (text && !kind.isInline) blocks.push(text)
      return { size: 1, text: kind.isInline ? text : '' }
    }
    // Reserves the block's place before its children are visited, so that a block found inside it
    // follows it in the text.
    const blockIndex = kind?.holds === 'text' ? blocks.push('') - 1 : -1
    const heading = node.type === 'heading' ? { id: `h-${headings.length}`, level: 1, text: '', pos: position } : null
    if (heading) headings.push(heading)
    let text = ''
    // The node's two edges count one each, so its first child starts at `position + 1`. A heading
    // "Hi" at 0 has size 4, and the next block starts at 4.
    let size = 2
    for (const child of node.content ?? []) {
      const childResult = visit(child, position + size - 1)
      size += childResult.size
      text += childResult.text
    }
    if (blockIndex >= 0) blocks[blockIndex] = text
    if (heading) {
      heading.text = text
      if (typeof node.attrs?.level === 'number') heading.level = node.attrs.level
    }
    return { size, text }
  }

  let position = 0
  for (const child of document.content ?? []) position += visit(child, position).size
  const plainText = blocks.join('\n')
  return { plainText, headings, stats: countText(plainText) }
}

/** Finds the changed range. Unchanged blocks must be identical objects (`===`). */
export function diffBlocks(before: readonly RichTextNode[], after: readonly RichTextNode[]): BlockChange {
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from < shorter && before[from] === after[from]) from += 1
  let suffix = 0
  // The limit keeps the suffix from counting blocks of the prefix again: `a` to `a a` gives `from`
  // 1, `removed` 0 and one new block.
  while (suffix < shorter - from && before[before.length - 1 - suffix] === after[after.length - 1 - suffix]) suffix += 1
  return {
    from,
    removed: before.length - suffix - from,
    blocks: after.slice(from, after.length - suffix),
  }
}

/** Returns a function that keeps a copy of the document, applies a change to it and analyses the result. */
export function createIncrementalAnalyzer(): (change: BlockChange) => DocumentAnalysis {
  let content: RichTextNode[] = []
  return ({ from, removed, blocks }) => {
    // Stored before the analysis, so that the copy stays in step with the sender even if the
    // analysis throws.
    content = [...content.slice(0, from), ...blocks, ...content.slice(from + removed)]
    return analyzeTiptapDoc({ type: 'doc', content })
  }
}
