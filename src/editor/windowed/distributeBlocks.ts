import type { RichTextNode } from '@/content/formats'
import { longestIncreasingSubsequence } from '@/lib/longestIncreasingSubsequence'

/** Assigns the blocks of a changed note to the sections that had them. New blocks follow the block before them. */
export function distributeBlocks(
  sections: readonly (readonly RichTextNode[])[],
  blocks: readonly RichTextNode[],
): RichTextNode[][] {
  const indexById = new Map(blocks.map((block, index) => [blockIdOf(block), index]))
  const existingBlocks = sections.flatMap((section, index) =>
    section.flatMap((block): [section: number, place: number][] => {
      const blockIndex = blockIdOf(block) === undefined ? undefined : indexById.get(blockIdOf(block))
      return blockIndex === undefined ? [] : [[index, blockIndex]]
    }),
  )
  const starts = sections.map(() => blocks.length)
  for (const [section, blockIndex] of longestIncreasingSubsequence(existingBlocks))
    starts[section] = Math.min(starts[section] as number, blockIndex)
  for (let section = starts.length - 2; section > 0; section -= 1) {
    starts[section] = Math.min(starts[section] as number, starts[section + 1] as number)
  }
  starts[0] = 0
  return starts.map((start, section) => blocks.slice(start, starts[section + 1]))
}

/** The block's id; for a list, which has none, the id of its first item. */
function blockIdOf({ attrs, content }: RichTextNode): string | undefined {
  if (typeof attrs?.blockId === 'string') return attrs.blockId
  return content?.[0] && blockIdOf(content[0])
}
