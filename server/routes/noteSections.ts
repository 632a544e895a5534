/*
 * Serves a rich-text note as separate Yjs documents, one for each section, and takes back changes
 * to a single section. Reading checks the user's right to the note, opens its section set in a
 * transaction and returns either the manifest or the state of one section. Writing judges the
 * update before the transaction, then loads the note again inside it, compares generations,
 * applies the update, and saves the text and the sections together. Live notices follow once the
 * transaction has returned.
 */
import * as Y from 'yjs'
import type { SubdocumentCommit } from '@/api/routes/notes'
import type { EditorSection } from '@/content/editorSections'
import { analyzeTiptapDoc } from '@/editor/analysis/documentAnalysis'
import { HttpError, invalid, notFound } from '../httpError'
import { refuseIfMovedAway } from '../notes/movedNotes'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { type StoredNote, saveText } from '../notes/notes'
import { createSectionDocuments, manifestOf, type SectionSet } from '../notes/sectionDocuments'
import { anyLength, inputOf, numberOf, textOf } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { forReading, forWriting, type IdParams, type RouteFamily } from '../services'

interface SectionParams {
  Params: { id: string; sectionId: string }
}

/** Reads and writes long rich-text notes by sections. */
export const noteSectionRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction, realtime } = services
  const library = createNodeLibrary(services)
  const sectionDocs = createSectionDocuments(db)

  function openSections(note: StoredNote): SectionSet {
    // A note in another format is not opened at all. A tiptap note can still turn out to have no
    // sections, and gets the same 409.
    const sectionSet = note.contentFormat === 'tiptap-json' ? sectionDocs.open(note) : null
    if (sectionSet) return sectionSet
    const message = { en: 'This note has no sections to edit.', zh: '此笔记不支持分段编辑' }
    throw new HttpError(409, 'SUBDOCUMENTS_UNAVAILABLE', message)
  }

  app.get<IdParams>('/notes/:id/yjs/subdocuments', forReading, (request) => {
    const note = library.note(auth.requireUser(request), request.params.id, 'read')
    return transaction(() => manifestOf(note.id, openSections(note)))
  })

  app.get<SectionParams>('/notes/:id/yjs/subdocuments/:sectionId', forReading, (request) => {
    const note = library.note(auth.requireUser(request), request.params.id, 'read')
    return transaction(() => {
      const doc = sectionDocs.read(note.id, requireSection(openSections(note), request.params.sectionId))
      // Without a state vector Yjs encodes the whole document, so a client can build the section
      // from nothing.
      return { guid: doc.guid, stateBase64: Buffer.from(Y.encodeStateAsUpdate(doc)).toString('base64') }
    })
  })

  app.post<SectionParams>(
    '/notes/:id/yjs/subdocuments/:sectionId',
    forWriting,
    async (request): Promise<SubdocumentCommit> => {
      const user = auth.requireUser(request)
      const { id, sectionId } = request.params
      const input = inputOf(request.body)
      // A missing field becomes an empty buffer, and Node skips characters that aren't base64
      // instead of throwing. Judging the bytes is therefore left to the two checks that end in
      // `invalidUpdate`.
      const update = Buffer.from(textOf(input, 'updateBase64', anyLength) ?? '', 'base64')
      // Refuses users without the right to write before any work goes into their update. The note
      // itself isn't kept, because it can change during the `await` that follows.
      library.note(user, id, 'write')
      if (!(await sectionDocs.isFastEnough(id, sectionId, update))) throw invalidUpdate()
      const { note, manifest, isSaved } = transaction(() => {
        const note = library.note(user, id, 'write')
        const sectionSet = openSections(note)
        // If the client still works on generation 3 while the set is at 4, its section may no
        // longer be the same one. The current manifest goes along with the 409, so the client can
        // catch up without asking again.
        if (numberOf(input, 'generation') !== sectionSet.generation) {
          const message = { en: 'This note has changed elsewhere.', zh: '笔记已在别处更新' }
          const details = { manifest: manifestOf(note.id, sectionSet) }
          throw new HttpError(409, 'SUBDOCUMENT_GENERATION_CONFLICT', message, details)
        }
        const section = requireSection(sectionSet, sectionId)
        const changed = sectionDocs.applyUpdate(note.id, sectionSet, section, update)
        if (!changed) throw invalidUpdate()
        const { content, doc } = changed
        const contentText = analyzeTiptapDoc(parseStoredJson(content)).plainText
        // The version was read in this same transaction, so it is the generation above, not the
        // version, that detects an outdated client.
        const isSaved = saveText(services, user, note, { content, contentText }, note.version) === 'saved'
        if (isSaved) refuseIfMovedAway(db, id)
        return { note, isSaved, manifest: manifestOf(note.id, sectionDocs.store(note, sectionSet, section, doc)) }
      })
      // An update that left nothing to save is not announced.
      if (isSaved) {
        realtime.publishNoteUpdated(note, user)
        library.publishListItem(user, note)
      }
      const { version, content, contentText } = note
      const { generation, structureVersion } = manifest
      return { version, content, contentText, generation, structureVersion }
    },
  )
}

const invalidUpdate = () => invalid('This change does not fit the note.', '更新与笔记不符', 'INVALID_TIPTAP_DOCUMENT')

/**
 * Turns an unknown section id into a 404, so that callers can rely on getting a section.
 */
function requireSection({ sections }: SectionSet, sectionId: string): EditorSection {
  const section = sections.find(({ id }) => id === sectionId)
  if (!section) throw notFound()
  return section
}
