/*
 * Derives plain text, counts and headings from the Markdown text of an editor. analyze works
 * synchronously: counts are reported on each call, headings just when they differ from the last
 * reported ones.
 */
import type { EditorView } from '@codemirror/view'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import type { DocumentHeading } from '@/editor/saveContract'
import { t } from '@/i18n'
import { countText, type TextCounts } from '@/lib/countText'
import { collectMarkdownOutline, mergeMarkdownHeadings } from '../commands/outline'

export interface TextAnalyzer {
  plainText(text: string): string
  /** Reports outline and counts, immediately or later. */
  analyze(text: string): void
  textChanged?(): void
  close?(): void
}

export interface TextListener {
  onCounts(counts: TextCounts): void
  onHeadingsChange(headings: readonly DocumentHeading[]): void
}

/** Analyzes the whole text whenever it is saved. */
export function openTextAnalyzer(view: EditorView, listener: TextListener): TextAnalyzer {
  let reportedHeadings = ''
  // One entry is enough for a save, which calls analyze and then plainText with the same text, so
  // the conversion runs once.
  let cached = { text: '', plain: '' }
  function plainText(text: string): string {
    if (text !== cached.text) cached = { text, plain: markdownToPlainText(text, t('links.defaultLabel')) }
    return cached.plain
  }
  return {
    plainText,
    analyze(text) {
      listener.onCounts(countText(plainText(text)))
      const headings = mergeMarkdownHeadings(collectMarkdownOutline(view), text)
      // Compared as JSON, so an equal outline in a new array isn't reported again.
      const fingerprint = JSON.stringify(headings)
      if (fingerprint !== reportedHeadings) listener.onHeadingsChange(headings)
      reportedHeadings = fingerprint
    },
  }
}
