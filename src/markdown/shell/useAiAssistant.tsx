import type { Text } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { type ReactNode, useEffect, useState } from 'react'
import { LazyAiAssistPanel } from '@/ai/LazyAiAssistPanel'
import { formatForInsertion, formatForReplacement, hasPlaceInRow } from '@/ai/text/blanks'
import { withPicturesOf } from '@/ai/text/keptPictures'
import { rebaseTextChanges } from '@/ai/text/rebaseTextChanges'
import { addLinkTitles, removeLinkTitles } from '@/content/autoTitleLinks'
import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import { readLinkTitles } from '@/content/linkTitles'
import { findNoteLinkMarkup } from '@/content/noteLink'
import { copyUnplacedText, notifyInsertedBelow, placeAssistant } from '@/editor/commands/aiAssistant'
import type { TextChange } from '@/lib/textChanges'
import { focusLater } from '../commands/formatting'
import type { InsertPlace, InsertPlaces } from './insertPlaces'

interface Assistance {
  place: InsertPlace
  asked: string
  selectedText: string
  fullText: string
  textBefore(): string
  position: { top: number; left: number }
}

/** The writing assistant for the source editor. It tracks the selected text while the note is edited. */
export function useAiAssistant(view: EditorView | null, places: InsertPlaces): { open(): void; panel: ReactNode } {
  const [assistance, setAssistance] = useState<Assistance | null>(null)
  /** Titles of linked notes, which are added to the text for the model. */
  const [titles, setTitles] = useState<ReadonlyMap<string, string>>(new Map())
  // The selected place is only valid in its own editor.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => () => setAssistance(null), [view])

  const open = () => {
    if (!view) return
    const { doc, selection } = view.state
    const { main } = selection
    const fullText = stripBlockMarkerTokens(doc.toString())
    const asked = view.state.sliceDoc(main.from, main.to)
    const start = view.coordsAtPos(main.from)
    if (assistance) places.release(assistance.place)
    const unnamed = findNoteLinkMarkup(fullText).flatMap(({ href, alias }) => (alias ? [] : [href]))
    if (unnamed.length > 0) void readLinkTitles(unnamed, { isUnnamed: true }).then(setTitles)
    setAssistance((before) => ({
      place: places.take(main),
      asked,
      selectedText: stripBlockMarkerTokens(asked),
      fullText,
      textBefore: () => stripBlockMarkerTokens(doc.sliceString(0, main.from)),
      position: start ? placeAssistant(start, 24) : (before?.position ?? { top: 100, left: 100 }),
    }))
  }

  if (!view || !assistance) return { open, panel: null }

  const { place, asked, selectedText, fullText, textBefore, position } = assistance
  const titleOf = ({ href }: { href: string }) => titles.get(href)
  const named = (text: string) => addLinkTitles(text, titleOf)
  const insert = (text: string) => {
    const withBlanks = ({ state: { doc } }: EditorView, { to }: InsertPlace) => {
      const { before, after } = lineAround(doc, { from: to, to })
      return formatForInsertion(before, text, after)
    }
    const { before, after } = lineAround(view.state.doc, place)
    if (!hasPlaceInRow(before, text, after)) putBelow(text)
    else if (!places.insert(view, place, withBlanks)) copyUnplacedText(text)
  }

  /** Inserts the answer, unless others have changed the selected text in the meantime. */
  const replace = (answer: string) => {
    const text = withPicturesOf(asked, answer)
    const { doc } = view.state
    const now = doc.sliceString(place.from, place.to)
    const { before, after } = lineAround(doc, place)
    const whole = { from: 0, to: now.length, insert: formatForReplacement(before, asked, text, after) }
    const joined = now === asked ? [whole] : rebaseTextChanges(asked, text, now)
    if (joined && (asked.includes('\n') || hasPlaceInRow(before, text, after))) change(text, joined)
    else putBelow(text)
  }

  const putBelow = (text: string) => {
    const end = endOfParagraph(view.state.doc, place.to) - place.from
    if (change(text, [{ from: end, to: end, insert: `\n\n${text.trim()}` }])) notifyInsertedBelow()
  }

  const change = (text: string, changes: readonly TextChange[]) => {
    const isChanged = places.change(view, place, changes)
    if (!isChanged) copyUnplacedText(text)
    return isChanged
  }

  const panel = (
    <LazyAiAssistPanel
      selectedText={named(selectedText)}
      fullText={named(fullText)}
      textBefore={() => named(textBefore())}
      position={position}
      onReplace={(text) => replace(removeLinkTitles(text, titleOf))}
      onInsert={(text) => {
        place.from = place.to
        insert(removeLinkTitles(text, titleOf))
      }}
      onClose={() => {
        places.release(place)
        setAssistance(null)
        focusLater(view)
      }}
    />
  )
  return { open, panel }
}

const lineAround = (doc: Text, { from, to }: { from: number; to: number }) => ({
  before: doc.sliceString(doc.lineAt(from).from, from),
  after: doc.sliceString(to, doc.lineAt(to).to),
})

function endOfParagraph(doc: Text, position: number): number {
  let line = doc.lineAt(position)
  while (line.number < doc.lines && doc.line(line.number + 1).text.trim()) line = doc.line(line.number + 1)
  return line.to
}
