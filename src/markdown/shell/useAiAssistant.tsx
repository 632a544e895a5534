/*
 * Connects the panel of the writing assistant to the source editor. Opening it stores the
 * selection and the full text as they are, and creates an anchor that follows later edits, so that
 * a late answer still finds its place. An answer replaces the selection, is inserted behind it, or
 * goes below the paragraph if it doesn't fit into a table row or can't be merged with newer edits.
 * If the anchor is no longer usable, the text goes to `copyUnplacedText`. Link titles are added
 * for the panel and removed from its answers.
 */
import type { Text } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { type ReactNode, useEffect, useState } from 'react'
import { LazyAiAssistPanel } from '@/ai/LazyAiAssistPanel'
import { fitsIntoTableRow, formatForInsertion, formatForReplacement } from '@/ai/text/insertionFormat'
import { rebaseTextChanges } from '@/ai/text/rebaseTextChanges'
import { restoreMissingPictures } from '@/ai/text/restoreMissingPictures'
import { addLinkTitles, removeLinkTitles } from '@/content/autoTitleLinks'
import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import { readLinkTitles } from '@/content/linkTitles'
import { findNoteLinkMarkup } from '@/content/noteLink'
import { copyUnplacedText, getAssistantPosition, notifyInsertedBelow } from '@/editor/commands/aiAssistant'
import type { TextChange } from '@/lib/textChanges'
import { focusAfterClick } from '../commands/formatting'
import type { InsertAnchor, InsertAnchors } from './insertAnchors'

interface AssistantState {
  anchor: InsertAnchor
  /**
   * The selection exactly as in the document, block markers included. `replace` compares it with
   * the current text to detect edits.
   */
  source: string
  selectedText: string
  fullText: string
  /**
   * A function, so that the text is only cut out when the panel asks for it.
   */
  textBefore(): string
  position: { top: number; left: number }
}

/** The writing assistant for the source editor. It tracks the selected text while the note is edited. */
export function useAiAssistant(view: EditorView | null, anchors: InsertAnchors): { open(): void; panel: ReactNode } {
  const [assistantState, setAssistantState] = useState<AssistantState | null>(null)
  /** Titles of linked notes, which are added to the text for the model. */
  const [linkTitles, setLinkTitles] = useState<ReadonlyMap<string, string>>(new Map())
  // biome-ignore lint/correctness/useExhaustiveDependencies: the anchor is only valid in its own editor
  useEffect(() => () => setAssistantState(null), [view])

  const open = () => {
    if (!view) return
    const { doc, selection } = view.state
    const { main } = selection
    const fullText = stripBlockMarkerTokens(doc.toString())
    const source = view.state.sliceDoc(main.from, main.to)
    const start = view.coordsAtPos(main.from)
    // The new state replaces the only reference to the old anchor, which would otherwise be
    // tracked on every edit.
    if (assistantState) anchors.release(assistantState.anchor)
    const untitledLinks = findNoteLinkMarkup(fullText).flatMap(({ href, alias }) => (alias ? [] : [href]))
    // The panel doesn't wait for the titles. It is rendered again when they arrive.
    if (untitledLinks.length > 0) void readLinkTitles(untitledLinks, { isUnnamed: true }).then(setLinkTitles)
    setAssistantState((before) => ({
      anchor: anchors.create(main),
      source,
      selectedText: stripBlockMarkerTokens(source),
      fullText,
      // Documents of the editor are immutable, so this still reads the text from the time of
      // opening.
      textBefore: () => stripBlockMarkerTokens(doc.sliceString(0, main.from)),
      position: start ? getAssistantPosition(start, 24) : (before?.position ?? { top: 100, left: 100 }),
    }))
  }

  if (!view || !assistantState) return { open, panel: null }

  const { anchor, source, selectedText, fullText, textBefore, position } = assistantState
  const titleOf = ({ href }: { href: string }) => linkTitles.get(href)
  const withLinkTitles = (text: string) => addLinkTitles(text, titleOf)
  const insert = (text: string) => {
    // Reads the line only at the moment of insertion, and around the end of the range, because
    // `insert` moves the start there if text was typed inside.
    const formatText = ({ state: { doc } }: EditorView, { to }: InsertAnchor) => {
      const { before, after } = lineAround(doc, { from: to, to })
      return formatForInsertion(before, text, after)
    }
    const { before, after } = lineAround(view.state.doc, anchor)
    if (!fitsIntoTableRow(before, text, after)) insertBelow(text)
    else if (!anchors.insert(view, anchor, formatText)) copyUnplacedText(text)
  }

  /** Inserts the answer, unless others have changed the selected text in the meantime. */
  const replace = (answer: string) => {
    const text = restoreMissingPictures(source, answer)
    const { doc } = view.state
    const currentText = doc.sliceString(anchor.from, anchor.to)
    const { before, after } = lineAround(doc, anchor)
    const fullReplacement = {
      from: 0,
      to: currentText.length,
      insert: formatForReplacement(before, source, text, after),
    }
    // An unchanged selection is replaced as a whole. Otherwise, the edits that lead from `source`
    // to the answer are transferred to the current text, and without a result the answer goes
    // below.
    const changes = currentText === source ? [fullReplacement] : rebaseTextChanges(source, text, currentText)
    // The row check only matters for a selection within one line. One with a line break can't be
    // part of a single table row.
    if (changes && (source.includes('\n') || fitsIntoTableRow(before, text, after))) applyChanges(text, changes)
    else insertBelow(text)
  }

  const insertBelow = (text: string) => {
    // Changes are relative to the start of the anchor: if it starts at 10 and the paragraph ends
    // at 40, the text goes to 30.
    const end = endOfParagraph(view.state.doc, anchor.to) - anchor.from
    if (applyChanges(text, [{ from: end, to: end, insert: `\n\n${text.trim()}` }])) notifyInsertedBelow()
  }

  // Returns whether the text was placed, so that `insertBelow` doesn't announce an insertion that
  // failed.
  const applyChanges = (text: string, changes: readonly TextChange[]) => {
    const isChanged = anchors.applyChanges(view, anchor, changes)
    if (!isChanged) copyUnplacedText(text)
    return isChanged
  }

  const panel = (
    <LazyAiAssistPanel
      selectedText={withLinkTitles(selectedText)}
      fullText={withLinkTitles(fullText)}
      textBefore={() => withLinkTitles(textBefore())}
      position={position}
      onReplace={(text) => replace(removeLinkTitles(text, titleOf))}
      onInsert={(text) => {
        // Moves the start of the range to its end, so the answer is added behind the selected text
        // instead of replacing it.
        anchor.from = anchor.to
        insert(removeLinkTitles(text, titleOf))
      }}
      onClose={() => {
        anchors.release(anchor)
        setAssistantState(null)
        focusAfterClick(view)
      }}
    />
  )
  return { open, panel }
}

/**
 * The rest of the first and last line outside of the range, without the range itself.
 */
const lineAround = (doc: Text, { from, to }: { from: number; to: number }) => ({
  before: doc.sliceString(doc.lineAt(from).from, from),
  after: doc.sliceString(to, doc.lineAt(to).to),
})

/**
 * Moves down until the next line is blank or the document ends. A line with nothing but whitespace
 * counts as blank.
 */
function endOfParagraph(doc: Text, position: number): number {
  let line = doc.lineAt(position)
  while (line.number < doc.lines && doc.line(line.number + 1).text.trim()) line = doc.line(line.number + 1)
  return line.to
}
