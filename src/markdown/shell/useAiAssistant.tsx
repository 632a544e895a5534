import type { EditorView } from '@codemirror/view'
import { type ReactNode, useEffect, useState } from 'react'
import { AiAssistOnFirstUse } from '@/ai/AiAssistOnFirstUse'
import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import { placeAssistant, tellPlaceLost } from '@/editor/commands/aiAssistant'
import { focusLater } from '../commands/formatting'
import type { InsertPlace, InsertPlaces } from './insertPlaces'

interface Assistance {
  place: InsertPlace
  selectedText: string
  fullText: string
  textBefore(): string
  position: { top: number; left: number }
}

/** The writing assistant over the source. The selected words keep their place, whatever is written meanwhile. */
export function useAiAssistant(view: EditorView | null, places: InsertPlaces): { open(): void; panel: ReactNode } {
  const [assistance, setAssistance] = useState<Assistance | null>(null)
  // The place belongs to the view that it was taken in.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => () => setAssistance(null), [view])

  const open = () => {
    if (!view) return
    const { doc, selection } = view.state
    const { main } = selection
    const fullText = stripBlockMarkerTokens(doc.toString())
    const selectedText = stripBlockMarkerTokens(view.state.sliceDoc(main.from, main.to))
    const start = view.coordsAtPos(main.from)
    if (assistance) places.release(assistance.place)
    setAssistance((before) => ({
      place: places.take(main),
      selectedText,
      fullText,
      textBefore: () => stripBlockMarkerTokens(doc.sliceString(0, main.from)),
      position: start ? placeAssistant(start, 24) : (before?.position ?? { top: 100, left: 100 }),
    }))
  }

  if (!view || !assistance) return { open, panel: null }

  const { place, ...inputs } = assistance
  const insert = (text: string) => {
    if (!places.insert(view, place, () => text)) tellPlaceLost(text)
  }

  const panel = (
    <AiAssistOnFirstUse
      {...inputs}
      onReplace={insert}
      onInsert={(text) => {
        place.from = place.to
        insert(text)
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
