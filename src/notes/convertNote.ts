/*
 * Converts the text of a note between Markdown and rich text, and compares the result with the
 * source before handing it over. If the comparison finds a loss, a dialog lists what is affected
 * and the user decides. The caller receives converted content only when nothing is lost or the
 * user agreed.
 */
import type { Note } from '@/api/records'
import type { ConversionLoss } from '@/content/conversionJobs'
import { findConversionLoss } from '@/content/conversionLoss'
import { type ConvertedNoteContent, cleanConvertedMarkdown, convertStoredNote } from '@/content/noteConversion'
import { t } from '@/i18n'
import { showConfirmDialog } from '@/shell/feedback'
import './texts'

const maxListed = 12
const maxExcerptLength = 60

/** Converts a note to the other format. Warns about content that would be lost. Returns `null` if the user cancels. */
export async function convertNoteText(
  note: Pick<Note, 'id' | 'content' | 'contentText' | 'contentFormat'>,
  target: 'markdown' | 'tiptap-json',
): Promise<ConvertedNoteContent | null> {
  const { converted, blocksWithoutId } = await convertStoredNote(note, target)
  // The comparison uses cleaned Markdown, so that what the clean-up changes doesn't count as a
  // loss. Missing rich text is compared as an empty string.
  const content = note.contentFormat === 'markdown' ? cleanConvertedMarkdown(note.content) : (note.content ?? '')
  const loss = findConversionLoss({ content, contentFormat: note.contentFormat }, converted)
  const lists = [loss.words, loss.links, loss.layout ?? [], blocksWithoutId]
  // A single lost link is enough to ask. The dialog opens only when this is false.
  const isLossless = lists.every(({ length }) => length === 0) && !loss.isRenumbered
  return isLossless || (await confirmLoss(loss, blocksWithoutId)) ? converted : null
}

/**
 * Whitespace is collapsed before measuring, so a block with line breaks stays on one line. A text
 * of 75 characters is cut to its first 60, without a space before the ellipsis.
 */
function excerptOf(text: string): string {
  const line = text.replace(/\s+/g, ' ')
  return line.length > maxExcerptLength ? `${line.slice(0, maxExcerptLength).trimEnd()}…` : line
}

function confirmLoss(
  { words, links, isRenumbered, layout = [] }: ConversionLoss,
  cutBlocks: string[],
): Promise<boolean> {
  // Of 15 words, the first 12 are listed and an ellipsis follows. Exactly 12 are shown without
  // one.
  function joinFirst(items: readonly string[]): string {
    return items.slice(0, maxListed).join(' · ') + (items.length > maxListed ? ' …' : '')
  }
  return showConfirmDialog({
    title: t('pane.lossTitle'),
    description: [
      t('pane.lossText'),
      ...(words.length > 0 ? [t('pane.lostWords', { words: joinFirst(words) })] : []),
      ...(links.length > 0 ? [t('pane.lostLinks', { links: joinFirst(links) })] : []),
      ...(cutBlocks.length > 0 ? [t('pane.cutBlocks', { blocks: joinFirst(cutBlocks.map(excerptOf)) })] : []),
      ...layout.map((name) => t(`pane.lostLayout.${name}`)),
      ...(isRenumbered ? [t('pane.lostLetters')] : []),
    ].join('\n\n'),
    confirmText: t('pane.convertAnyway'),
    danger: true,
  })
}
