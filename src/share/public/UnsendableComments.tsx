import { useState } from 'react'
import { listUnsentComments } from '../guest/guestDrafts'
import { UnsavedGuestTexts } from '../guest/UnsavedGuestTexts'
import { useUnsendableComment } from '../guest/useGuestComment'

/** The visitor's unsent comments on a publication that they can no longer open. */
export function UnsendableComments({ token }: { token: string }) {
  const [places] = useState(() => listUnsentComments(token))
  return places.map((place) => <UnsendableComment key={place} place={place} />)
}

/** The visitor's unsent comment on a note that no longer accepts comments. */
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
