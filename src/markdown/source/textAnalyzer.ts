import type { EditorView } from '@codemirror/view'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import type { DocumentHeading } from '@/editor/saveContract'
import { t } from '@/i18n'
import { countText, type TextCounts } from '@/lib/countText'
import { collectMarkdownOutline, mergeMarkdownHeadings } from '../commands/outline'

/** Derives the search text, outline and counts of a note from its text. */
export interface TextAnalyzer {
  plainText(text: string): string
  /** Reports outline and counts, immediately or later. */
  read(text: string): void
  textChanged?(): void
  close?(): void
}

export interface TextListener {
  onCounts(counts: TextCounts): void
  onHeadingsChange(headings: readonly DocumentHeading[]): void
}

/** Analyzes the whole text whenever it is saved. */
export function openTextAnalyzer(view: EditorView, listener: TextListener): TextAnalyzer {
  let shown = ''
  let known = { text: '', plain: '' }
  function plainText(text: string): string {
    if (text !== known.text) known = { text, plain: markdownToPlainText(text, t('links.defaultLabel')) }
    return known.plain
  }
  return {
    plainText,
    read(text) {
      listener.onCounts(countText(plainText(text)))
      const headings = mergeMarkdownHeadings(collectMarkdownOutline(view), text)
      const fingerprint = JSON.stringify(headings)
      if (fingerprint !== shown) listener.onHeadingsChange(headings)
      shown = fingerprint
    },
  }
}
