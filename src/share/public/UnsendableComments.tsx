import { useState } from 'react'
import { listUnsentComments } from '../guest/guestDrafts'
import { UnsavedGuestTexts } from '../guest/UnsavedGuestTexts'
import { useUnsendableComment } from '../guest/useGuestComment'

/** What a visitor was saying when the whole publication was closed to them. */
export function UnsendableComments({ token }: { token: string }) {
  const [places] = useState(() => listUnsentComments(token))
  return places.map((place) => <UnsendableComment key={place} place={place} />)
}

/** The same of one note, which takes no more comments. */
export function UnsendableComment({ place }: { place: string }) {
  const { draft, drop } = useUnsendableComment(place, true)
  return (
    draft && (
      <UnsavedGuestTexts
        drafts={[draft]}
        savedTitle={undefined}
        isContinuable={() => false}
        onContinue={() => {}}
        onDrop={drop}
      />
    )
  )
}
