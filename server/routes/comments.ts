/*
 * Serves the comment threads of notes: listing, adding, deleting and resolving. A handler first
 * identifies the user, then opens the note through the node library with the right that the action
 * needs, and only then touches a comment. Deleting and resolving look the comment up with the id
 * of that note, so that the right checked on the note is the one that counts for the comment.
 */
import { forbidden } from '../httpError'
import { addComment, commentOf, deleteComment, findComment, listComments, resolveComment } from '../notes/comments'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { flagOf, inputOf } from '../requests/input'
import type { RouteFamily } from '../services'

interface OneNote {
  Params: { noteId: string }
}

interface OneComment {
  Params: { noteId: string; commentId: string }
}

/** Comments on notes. Comments by others can only be deleted or resolved by managers of the note. */
export const commentRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction } = services
  const library = createNodeLibrary(services)

  app.get<OneNote>('/shares/note/:noteId/comments', (request) => {
    const user = auth.requireUser(request)
    const note = library.note(user, request.params.noteId, 'read')
    // Someone who may read the note but not its comments gets an empty list instead of an error.
    return library.access.mayReadComments(user, note) ? listComments(db, note.id) : []
  })

  app.post<OneNote>('/shares/note/:noteId/comments', (request) => {
    const user = auth.requireUser(request)
    const note = library.note(user, request.params.noteId, 'comment')
    const comment = commentOf(inputOf(request.body))
    return transaction(() => addComment(db, note, { userId: user.id }, comment))
  })

  app.delete<OneComment>('/shares/note/:noteId/comments/:commentId', (request) => {
    const user = auth.requireUser(request)
    const note = library.note(user, request.params.noteId, 'read')
    const comment = findComment(db, note.id, request.params.commentId)
    // Opening the note took only `read`, because authors may delete their own comments without
    // managing the note.
    if (comment.userId !== user.id && !library.access.may(user, 'manage', note)) throw forbidden()
    deleteComment(db, comment.id)
    return { success: true }
  })

  app.patch<OneComment>('/shares/note/:noteId/comments/:commentId/resolve', (request) => {
    const note = library.note(auth.requireUser(request), request.params.noteId, 'manage')
    const comment = findComment(db, note.id, request.params.commentId)
    // Clients send the intended state, so that two people resolving a thread at once don't reopen it.
    const isResolved = flagOf(inputOf(request.body), 'isResolved')
    // Without `isResolved` in the body, the stored state is toggled: a resolved comment gets 0, an
    // open one 1. `??` lets an explicit false through, which `||` would replace with the toggle.
    resolveComment(db, comment.id, isResolved ?? (comment.isResolved ? 0 : 1))
    return findComment(db, note.id, comment.id)
  })
}
