import type { Options } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { remarkAddresses } from '@/content/remarkAddresses'
import { remarkNoteBlocks } from './callouts'
import { remarkHighlights } from './highlights'
import { remarkHtmlLines } from './htmlLines'
import { remarkInlineMarkLimit } from './inlineMarkLimit'
import { remarkWideTables } from './wideTables'

/** Parser plugins for text from `prepareMarkdown`. `source` is the original text. */
export function createRemarkPlugins(source: string): NonNullable<Options['remarkPlugins']> {
  // Single tildes are text, for example in H~2~O.
  const gfm = [remarkGfm, { singleTilde: false }] as const
  return [
    [...gfm],
    remarkHtmlLines,
    remarkInlineMarkLimit,
    remarkWideTables,
    [remarkHighlights, { source }],
    [remarkNoteBlocks, { source }],
    remarkAddresses,
  ]
}
