import * as Y from 'yjs'
import type { SubdocumentCommit } from '@/api/routes/notes'
import type { NoteSection } from '@/content/sections'
import { analyzeTiptapDoc } from '@/editor/analysis/documentAnalysis'
import { HttpError, invalid, notFound } from '../httpError'
import { createLibrary } from '../notes/library'
import { refuseIfMoved } from '../notes/movedNotes'
import { type StoredNote, saveText } from '../notes/notes'
import { createSectionDocuments, manifestOf, type SectionSet } from '../notes/sectionDocuments'
import { anyLength, inputOf, numberOf, textOf } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { forReading, forWriting, type IdParams, type RouteFamily } from '../services'

interface OneSection {
  Params: { id: string; sectionId: string }
}

/** Reads and writes long rich-text notes by sections. */
export const noteSectionRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction, realtime } = services
  const library = createLibrary(services)
  const documents = createSectionDocuments(db)

  function openSections(note: StoredNote): SectionSet {
    const set = note.contentFormat === 'tiptap-json' ? documents.open(note) : null
    if (set) return set
    const message = { en: 'This note has no sections to edit.', zh: '此笔记不支持分段编辑' }
    throw new HttpError(409, 'SUBDOCUMENTS_UNAVAILABLE', message)
  }

  app.get<IdParams>('/notes/:id/yjs/subdocuments', forReading, (request) => {
    const note = library.note(auth.requireUser(request), request.params.id, 'read')
    return transaction(() => manifestOf(note.id, openSections(note)))
  })

  app.get<OneSection>('/notes/:id/yjs/subdocuments/:sectionId', forReading, (request) => {
    const note = library.note(auth.requireUser(request), request.params.id, 'read')
    return transaction(() => {
      const doc = documents.read(note.id, sectionOf(openSections(note), request.params.sectionId))
      return { guid: doc.guid, stateBase64: Buffer.from(Y.encodeStateAsUpdate(doc)).toString('base64') }
    })
  })

  app.post<OneSection>(
    '/notes/:id/yjs/subdocuments/:sectionId',
    forWriting,
    async (request): Promise<SubdocumentCommit> => {
      const user = auth.requireUser(request)
      const { id, sectionId } = request.params
      const input = inputOf(request.body)
      const update = Buffer.from(textOf(input, 'updateBase64', anyLength) ?? '', 'base64')
      library.note(user, id, 'write')
      if (!(await documents.isBearable(id, sectionId, update))) throw doesNotFit()
      const { note, manifest, isNew } = transaction(() => {
        const note = library.note(user, id, 'write')
        const set = openSections(note)
        if (numberOf(input, 'generation') !== set.generation) {
          const message = { en: 'This note has changed elsewhere.', zh: '笔记已在别处更新' }
          const details = { manifest: manifestOf(note.id, set) }
          throw new HttpError(409, 'SUBDOCUMENT_GENERATION_CONFLICT', message, details)
        }
        const section = sectionOf(set, sectionId)
        const changed = documents.change(note.id, set, section, update)
        if (!changed) throw doesNotFit()
        const { content, doc } = changed
        const contentText = analyzeTiptapDoc(parseStoredJson(content)).plainText
        const isNew = saveText(services, user, note, { content, contentText }, note.version) === 'saved'
        if (isNew) refuseIfMoved(db, id)
        return { note, isNew, manifest: manifestOf(note.id, documents.keep(note, set, section, doc)) }
      })
      if (isNew) {
        realtime.publishNoteUpdated(note, user)
        library.tellListed(user, note)
      }
      const { version, content, contentText } = note
      const { generation, structureVersion } = manifest
      return { version, content, contentText, generation, structureVersion }
    },
  )
}

const doesNotFit = () => invalid('This change does not fit the note.', '更新与笔记不符', 'INVALID_TIPTAP_DOCUMENT')

function sectionOf({ sections }: SectionSet, sectionId: string): NoteSection {
  const section = sections.find(({ id }) => id === sectionId)
  if (!section) throw notFound()
  return section
}
