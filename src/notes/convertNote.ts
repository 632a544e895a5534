import type { Note } from '@/api/records'
import type { ConversionLoss } from '@/content/conversionJobs'
import { findConversionLoss } from '@/content/conversionLoss'
import { type ConvertedNoteContent, cleanConvertedMarkdown, convertStoredNote } from '@/content/noteConversion'
import { t } from '@/i18n'
import { showConfirmDialog } from '@/shell/feedback'
import './texts'

const maxNamed = 12
const longestBeginning = 60

/** Converts a note to the other format. Warns about content that would be lost. Returns `null` if the user cancels. */
export async function convertNoteText(
  note: Pick<Note, 'id' | 'content' | 'contentText' | 'contentFormat'>,
  target: 'markdown' | 'tiptap-json',
): Promise<ConvertedNoteContent | null> {
  const { converted, cutBlocks } = await convertStoredNote(note, target)
  const content = note.contentFormat === 'markdown' ? cleanConvertedMarkdown(note.content) : (note.content ?? '')
  const loss = findConversionLoss({ content, contentFormat: note.contentFormat }, converted)
  const lists = [loss.words, loss.links, loss.layout ?? [], cutBlocks]
  const isWhole = lists.every(({ length }) => length === 0) && !loss.isRenumbered
  return isWhole || (await agreesToLose(loss, cutBlocks)) ? converted : null
}

function beginningOf(text: string): string {
  const line = text.replace(/\s+/g, ' ')
  return line.length > longestBeginning ? `${line.slice(0, longestBeginning).trimEnd()}…` : line
}

function agreesToLose(
  { words, links, isRenumbered, layout = [] }: ConversionLoss,
  cutBlocks: string[],
): Promise<boolean> {
  function named(items: readonly string[]): string {
    return items.slice(0, maxNamed).join(' · ') + (items.length > maxNamed ? ' …' : '')
  }
  return showConfirmDialog({
    title: t('pane.lossTitle'),
    description: [
      t('pane.lossText'),
      ...(words.length > 0 ? [t('pane.lostWords', { words: named(words) })] : []),
      ...(links.length > 0 ? [t('pane.lostLinks', { links: named(links) })] : []),
      ...(cutBlocks.length > 0 ? [t('pane.cutBlocks', { blocks: named(cutBlocks.map(beginningOf)) })] : []),
      ...layout.map((name) => t(`pane.lostLayout.${name}`)),
      ...(isRenumbered ? [t('pane.lostLetters')] : []),
    ].join('\n\n'),
    confirmText: t('pane.convertAnyway'),
    danger: true,
  })
}
