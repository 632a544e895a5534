/*
 * Lists, shows, restores and clears the stored versions of a note. Each route first looks up the
 * note with the right it needs: writing for looking and restoring, maintaining for clearing. A
 * restore saves the old text through the same function as other changes of a note, and pages are
 * told only once the transaction is done.
 */
import type { NoteVersion, NoteVersionPage } from '@/api/routes/sharing'
import { createAttachments } from '../files/attachments'
import { inheritedFilesFrom } from '../files/fileUses'
import { HttpError, localizerFor, notFound } from '../httpError'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { saveText } from '../notes/notes'
import { clearVersions, filesOfVersion, listVersions, readVersion } from '../notes/versions'
import { amountOf, countOf } from '../requests/input'
import type { IdParams, RouteFamily } from '../services'

interface VersionParams {
  Params: { id: string; versionId: string }
}

const maxPageSize = 100

/** Older versions of notes. They need the right to write, because readers shouldn't see deleted text. */
export const versionRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction, realtime } = services
  const library = createNodeLibrary(services)
  const attachments = createAttachments(services)

  app.get<IdParams & { Querystring: { limit?: string; offset?: string } }>(
    '/shares/note/:id/versions',
    (request): NoteVersionPage => {
      const user = auth.requireUser(request)
      const note = library.note(user, request.params.id, 'write')
      const { limit, offset } = request.query
      return {
        ...listVersions(db, note, countOf(limit, 20, maxPageSize), amountOf(offset, 0)),
        mayClear: library.access.may(user, 'maintain', note),
      }
    },
  )

  app.get<VersionParams>('/shares/note/:id/versions/:versionId', (request): NoteVersion => {
    const user = auth.requireUser(request)
    const note = library.note(user, request.params.id, 'write')
    const version = readVersion(db, note, request.params.versionId)
    if (!version) throw notFound()
    // The links cover the files of this version's text, which may differ from those in the current
    // note.
    return { ...version, accessUrls: attachments.signedUrlsFor(user, filesOfVersion(db, note.id, version.content)) }
  })

  app.post<VersionParams>('/shares/note/:id/versions/:versionId/restore', (request) => {
    const user = auth.requireUser(request)
    // Looking up the note, checking its state and saving share one transaction, so the note can't
    // be trashed, locked or edited in between.
    const { note, outcome } = transaction(() => {
      const note = library.note(user, request.params.id, 'write')
      const version = readVersion(db, note, request.params.versionId)
      if (!version) throw notFound()
      // A note that is both trashed and locked is reported as trashed.
      if (note.isTrashed || note.isLocked) {
        throw new HttpError(409, note.isTrashed ? 'NOTE_TRASHED' : 'NOTE_LOCKED', {
          en: `This note is ${note.isTrashed ? 'in the recycle bin' : 'locked'}, so it stays as it is.`,
          zh: note.isTrashed ? '笔记在回收站中，无法恢复旧版本' : '笔记已锁定，无法恢复旧版本',
        })
      }
      const { title, content, contentText, contentFormat } = version
      // The summary is written in the language of the request and names the version that was
      // restored.
      const summary = localizerFor(request)({
        en: `Restored version ${version.version}`,
        zh: `恢复自版本 ${version.version}`,
      })
      const origin = inheritedFilesFrom(content, filesOfVersion(db, note.id, content))
      const fields = { title, content, contentText, contentFormat, origin }
      // The version number comes from the row read a few lines above in this transaction, so the
      // save builds on the current state.
      return { note, outcome: saveText(services, user, note, fields, note.version, 'restore', summary) }
    })
    // With any other outcome nobody is notified, but the caller still gets the note as the answer.
    if (outcome === 'saved') {
      realtime.publishNoteUpdated(note, user)
      library.publishListItem(user, note)
    }
    return library.toResponse(user, note)
  })

  app.delete<IdParams>('/shares/note/:id/versions', (request) => {
    const note = library.note(auth.requireUser(request), request.params.id, 'maintain')
    return { count: transaction(() => clearVersions(db, note.id)) }
  })
}
