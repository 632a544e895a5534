import { useState } from 'react'
import { AsideTexts } from '../guest/AsideTexts'
import { listBegunComments } from '../guest/guestDrafts'
import { useSilencedComment } from '../guest/useGuestComment'

/** What a visitor was saying when the whole publication was closed to them. */
export function BegunComments({ token }: { token: string }) {
  const [places] = useState(() => listBegunComments(token))
  return places.map((place) => <BegunComment key={place} place={place} />)
}

/** The same of one note, which takes no more comments. */
export function BegunComment({ place }: { place: string }) {
  const { draft, drop } = useSilencedComment(place, true)
  return (
    draft && (
      <AsideTexts
        drafts={[draft]}
        savedTitle={undefined}
        isContinuable={() => false}
        onContinue={() => {}}
        onDrop={drop}
      />
    )
  )
}
