import type { Done } from '@/api/records'
import type { NoteComment } from '@/api/routes/sharing'
import { inputOf } from '../input'
import { addComment, commentOf, deleteComment, findComment, listComments, resolveComment } from '../notes/comments'
import { createLibrary } from '../notes/library'
import { forbidden } from '../refusal'
import type { RouteFamily } from '../services'

type OneNote = { Params: { id: string } }
type OneComment = { Params: { id: string; commentId: string } }

/** Whoever reads a note reads what was said about it. Others' remarks are deleted and resolved by who manages the note. */
export const commentRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction } = services
  const library = createLibrary(services)

  app.get<OneNote>('/shares/note/:id/comments', (request): NoteComment[] =>
    listComments(db, library.note(auth.requireUser(request), request.params.id, 'read').id),
  )

  app.post<OneNote>('/shares/note/:id/comments', (request): NoteComment => {
    const user = auth.requireUser(request)
    const note = library.note(user, request.params.id, 'comment')
    const comment = commentOf(inputOf(request.body))
    return transaction(() => addComment(db, note, { userId: user.id }, comment))
  })

  app.delete<OneComment>('/shares/note/:id/comments/:commentId', (request): Done => {
    const user = auth.requireUser(request)
    const note = library.note(user, request.params.id, 'read')
    const comment = findComment(db, note.id, request.params.commentId)
    if (comment.userId !== user.id && !library.access.may(user, 'manage', note)) throw forbidden()
    deleteComment(db, comment.id)
    return { success: true }
  })

  app.patch<OneComment>('/shares/note/:id/comments/:commentId/resolve', (request): NoteComment => {
    const note = library.note(auth.requireUser(request), request.params.id, 'manage')
    const comment = findComment(db, note.id, request.params.commentId)
    resolveComment(db, comment.id, comment.isResolved ? 0 : 1)
    return findComment(db, note.id, comment.id)
  })
}
