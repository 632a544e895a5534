import { useState } from 'react'
import { listUnsentComments } from '../guest/guestDrafts'
import { UnsavedGuestTexts } from '../guest/UnsavedGuestTexts'
import { useUnsendableComment } from '../guest/useGuestComment'

/** The visitor's unsent comments on a publication that they can no longer open. */
export function UnsendableComments({ token }: { token: string }) {
  const [noteIds] = useState(() => listUnsentComments(token))
  return noteIds.map((noteId) => <UnsendableComment key={noteId} noteId={noteId} />)
}

/** The visitor's unsent comment on a note that no longer accepts comments. */
export function UnsendableComment({ noteId }: { noteId: string }) {
  const { draft, remove } = useUnsendableComment(noteId, true)
  return (
    draft && (
      <UnsavedGuestTexts
        drafts={[draft]}
        savedTitle={undefined}
        isContinuable={() => false}
        onContinue={() => {}}
        onDrop={remove}
      />
    )
  )
}
