import { createHash } from 'node:crypto'
import * as Y from 'yjs'
import type { SubdocumentManifest } from '@/api/routes/notes'
import { assembleWindowedDocument, buildSubdocumentSections, type NoteSection, rootGuidOf } from '@/content/sections'
import type { Database } from '../types'
import { hasMissingUpdates, textOf } from './documentStore'
import { isFastToLoad, tryChange } from './documentTrials'
import type { StoredNote } from './notes'

/*
 * Very long rich-text notes can be written section by section, each with a shared document of its own. They follow the
 * note's text: whenever that was saved in another way, or is cut in other places by now, all of them begin anew under the
 * next generation.
 */

/** The places of a note's sections, and their generation. */
export interface SectionSet {
  generation: number
  sections: NoteSection[]
}

type Text = Pick<StoredNote, 'id' | 'content'>

/** Counts how notes are cut into sections: pages with other rules than ours keep to the whole note. */
const structureVersion = 1

export function createSectionDocuments(db: Database) {
  const findSet = db.prepare('SELECT generation, textMark FROM note_section_sets WHERE noteId = ?')
  const putSet = db.prepare('INSERT OR REPLACE INTO note_section_sets (noteId, generation, textMark) VALUES (?, ?, ?)')
  const findState = db.prepare('SELECT state FROM note_sections WHERE noteId = ? AND sectionId = ?').pluck()
  const putState = db.prepare('INSERT OR REPLACE INTO note_sections (noteId, sectionId, state) VALUES (?, ?, ?)')
  const dropStates = db.prepare('DELETE FROM note_sections WHERE noteId = ?')

  /** Inside a transaction. null: no rich-text document. */
  function open({ id, content }: Text): SectionSet | null {
    const sections = buildSubdocumentSections(id, content)
    if (!sections) return null
    const known = findSet.get(id) as { generation: number; textMark: string } | undefined
    if (known?.textMark === markOf(content)) return { generation: known.generation, sections }
    return { generation: beginAnew({ id, content }, known?.generation), sections }
  }

  /** Never a number that was used before, even when a backup has brought back an older state. */
  function beginAnew({ id, content }: Text, last = 0): number {
    const generation = Math.max(last + 1, Math.floor(Date.now() / 1000))
    dropStates.run(id)
    putSet.run(id, generation, markOf(content))
    return generation
  }

  function read(noteId: string, section: NoteSection): Y.Doc {
    const doc = new Y.Doc({ guid: section.guid })
    const state = findState.get(noteId, section.id) as Buffer | undefined
    if (state) Y.applyUpdate(doc, state)
    else {
      textOf(doc).insert(0, section.content)
      putState.run(noteId, section.id, Y.encodeStateAsUpdate(doc))
    }
    return doc
  }

  /** Whether a change fits into its document soon enough, found out beside the server's thread where that isn't sure. */
  async function isBearable(noteId: string, sectionId: string, update: Uint8Array): Promise<boolean> {
    const state = findState.get(noteId, sectionId) as Buffer | undefined
    const updates = state ? [state] : []
    return isFastToLoad([...updates, update]) || (await tryChange(updates, update)) !== 'too_large'
  }

  /** The whole note with the change in it, and its section's document; null when that would be no note any more. */
  function change(noteId: string, { sections }: SectionSet, section: NoteSection, update: Uint8Array) {
    const doc = read(noteId, section)
    try {
      Y.applyUpdate(doc, update)
    } catch {
      return null
    }
    const text = textOf(doc).toString()
    const content = assembleWindowedDocument(sections.map((other) => (other === section ? text : other.content)))
    return content === null || hasMissingUpdates(doc) ? null : { content, doc }
  }

  /**
   * Once the changed note is stored. One that is cut in other places now begins anew, and so does one whose document would
   * take long to open.
   */
  function keep(note: Text, before: SectionSet, { id }: NoteSection, doc: Y.Doc): SectionSet {
    const sections = buildSubdocumentSections(note.id, note.content) ?? []
    const isSame = sections.map(({ id }) => id).join() === before.sections.map(({ id }) => id).join()
    const state = Y.encodeStateAsUpdate(doc)
    if (!isSame || !isFastToLoad([state])) return { generation: beginAnew(note, before.generation), sections }
    putState.run(note.id, id, state)
    putSet.run(note.id, before.generation, markOf(note.content))
    return { generation: before.generation, sections }
  }

  return { open, read, isBearable, change, keep }
}

const markOf = (content: string) => createHash('sha256').update(content).digest('base64')

export function manifestOf(noteId: string, { generation, sections }: SectionSet): SubdocumentManifest {
  const places = sections.map(({ content: _, ...place }) => place)
  return { rootGuid: rootGuidOf(noteId), generation, structureVersion, sections: places }
}
