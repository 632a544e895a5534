import { createHash } from 'node:crypto'
import * as Y from 'yjs'
import type { SubdocumentManifest } from '@/api/routes/notes'
import {
  assembleWindowedDocument,
  buildSubdocumentSections,
  type EditorSection,
  rootGuidOf,
} from '@/content/editorSections'
import type { Database } from '../types'
import { hasMissingUpdates, sharedTextOf } from './documentStore'
import { isFastToLoad, tryChange } from './documentTrials'
import type { StoredNote } from './notes'

/* Each section of a very long note has its own Yjs document. A change without them starts a new `generation`. */

export interface SectionSet {
  generation: number
  sections: EditorSection[]
}

type Text = Pick<StoredNote, 'id' | 'content'>

/** Version of the rules that divide a note into sections. Pages with another version edit the whole note. */
const structureVersion = 1

export function createSectionDocuments(db: Database) {
  const findSet = db.prepare('SELECT generation, textMark FROM note_section_sets WHERE noteId = ?')
  const putSet = db.prepare('INSERT OR REPLACE INTO note_section_sets (noteId, generation, textMark) VALUES (?, ?, ?)')
  const findState = db.prepare('SELECT state FROM note_sections WHERE noteId = ? AND sectionId = ?').pluck()
  const putState = db.prepare('INSERT OR REPLACE INTO note_sections (noteId, sectionId, state) VALUES (?, ?, ?)')
  const dropStates = db.prepare('DELETE FROM note_sections WHERE noteId = ?')

  /** The note's current sections. Call inside a transaction. null: the note isn't rich text. */
  function open({ id, content }: Text): SectionSet | null {
    const sections = buildSubdocumentSections(id, content)
    if (!sections) return null
    const stored = findSet.get(id) as { generation: number; textMark: string } | undefined
    if (stored?.textMark === fingerprintOf(content)) return { generation: stored.generation, sections }
    return { generation: startGeneration({ id, content }, stored?.generation), sections }
  }

  /** Deletes all documents. Generations start at the current time, so that none repeats after a backup was restored. */
  function startGeneration({ id, content }: Text, last = 0): number {
    const generation = Math.max(last + 1, Math.floor(Date.now() / 1000))
    dropStates.run(id)
    putSet.run(id, generation, fingerprintOf(content))
    return generation
  }

  function read(noteId: string, section: EditorSection): Y.Doc {
    const doc = new Y.Doc({ guid: section.guid })
    const state = findState.get(noteId, section.id) as Buffer | undefined
    if (state) Y.applyUpdate(doc, state)
    else {
      sharedTextOf(doc).insert(0, section.content)
      putState.run(noteId, section.id, Y.encodeStateAsUpdate(doc))
    }
    return doc
  }

  /** Whether the update can be applied fast enough. Tests it in a worker thread if necessary. */
  async function isFastEnough(noteId: string, sectionId: string, update: Uint8Array): Promise<boolean> {
    const state = findState.get(noteId, sectionId) as Buffer | undefined
    const updates = state ? [state] : []
    return isFastToLoad([...updates, update]) || (await tryChange(updates, update)) !== 'too_large'
  }

  /** Returns the whole note's content after the update, and the section's document. null: they would be invalid. */
  function applyUpdate(noteId: string, { sections }: SectionSet, section: EditorSection, update: Uint8Array) {
    const doc = read(noteId, section)
    try {
      Y.applyUpdate(doc, update)
    } catch {
      return null
    }
    const text = sharedTextOf(doc).toString()
    const content = assembleWindowedDocument(sections.map((other) => (other === section ? text : other.content)))
    return content === null || hasMissingUpdates(doc) ? null : { content, doc }
  }

  /** Starts a new generation if the sections have changed, or if the document would be slow to load. */
  function store(note: Text, before: SectionSet, { id }: EditorSection, doc: Y.Doc): SectionSet {
    const sections = buildSubdocumentSections(note.id, note.content) ?? []
    const isSame = sections.map(({ id }) => id).join() === before.sections.map(({ id }) => id).join()
    const state = Y.encodeStateAsUpdate(doc)
    if (!isSame || !isFastToLoad([state])) return { generation: startGeneration(note, before.generation), sections }
    putState.run(note.id, id, state)
    putSet.run(note.id, before.generation, fingerprintOf(note.content))
    return { generation: before.generation, sections }
  }

  return { open, read, isFastEnough, applyUpdate, store }
}

const fingerprintOf = (content: string) => createHash('sha256').update(content).digest('base64')

export function manifestOf(noteId: string, { generation, sections }: SectionSet): SubdocumentManifest {
  const entries = sections.map(({ content: _, ...entry }) => entry)
  return { rootGuid: rootGuidOf(noteId), generation, structureVersion, sections: entries }
}
