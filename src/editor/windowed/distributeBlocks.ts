import type { RichTextNode } from '@/content/formats'
import { longestIncreasingSubsequence } from '@/lib/longestIncreasingSubsequence'

/** Assigns the blocks of a changed note to the sections that had them. New blocks follow the block before them. */
export function distributeBlocks(
  sections: readonly (readonly RichTextNode[])[],
  blocks: readonly RichTextNode[],
): RichTextNode[][] {
  const places = new Map(blocks.map((block, index) => [nameOf(block), index]))
  const known = sections.flatMap((section, index) =>
    section.flatMap((block): [section: number, place: number][] => {
      const place = nameOf(block) === undefined ? undefined : places.get(nameOf(block))
      return place === undefined ? [] : [[index, place]]
    }),
  )
  const starts = sections.map(() => blocks.length)
  for (const [section, place] of longestIncreasingSubsequence(known))
    starts[section] = Math.min(starts[section] as number, place)
  for (let section = starts.length - 2; section > 0; section -= 1) {
    starts[section] = Math.min(starts[section] as number, starts[section + 1] as number)
  }
  starts[0] = 0
  return starts.map((start, section) => blocks.slice(start, starts[section + 1]))
}

/** The block's id; for a list, which has none, the id of its first item. */
function nameOf({ attrs, content }: RichTextNode): string | undefined {
  if (typeof attrs?.blockId === 'string') return attrs.blockId
  return content?.[0] && nameOf(content[0])
}
