import type { Options } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { remarkAddresses } from '@/content/remarkAddresses'
import { remarkNoteBlocks } from './callouts'
import { remarkHighlights } from './highlights'
import { remarkHtmlLines } from './htmlLines'
import { remarkInlineMarkLimit } from './inlineMarkLimit'
import { remarkWideTables } from './wideTables'

/** How every page reads a note that `prepareMarkdown` has prepared. `source`: the text as it was written. */
export function noteDialect(source: string): NonNullable<Options['remarkPlugins']> {
  // A single tilde belongs to the text: people write H~2~O.
  const common = [remarkGfm, { singleTilde: false }] as const
  return [
    [...common],
    remarkHtmlLines,
    remarkInlineMarkLimit,
    remarkWideTables,
    [remarkHighlights, { source }],
    [remarkNoteBlocks, { source }],
    remarkAddresses,
  ]
}
