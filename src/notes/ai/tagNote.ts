/*
 * Turns tag names into tags of a note, reusing available tags where a name matches. Names are
 * handled one after another, so a tag created for one name is found again for a later one.
 */
import { api } from '@/api'
import type { Note, NoteTag } from '@/api/records'
import { getAvailableTags } from '@/api/routes/tags'

/** Adds tags to a note by name, creates the missing ones, and returns all tags of the note. */
export async function tagNote(note: Pick<Note, 'id'>, names: readonly string[]): Promise<NoteTag[]> {
  const workspaceTags = await getAvailableTags(note.id)
  const { tags: noteTags = [] } = await api.getNoteSlim(note.id)
  const isNamed = (name: string) => (tag: NoteTag) => tag.name.toLowerCase() === name.toLowerCase()
  const tags = [...noteTags]
  for (const name of names) {
    // An exact match wins over one that differs only in case.
    const tag =
      workspaceTags.find((one) => one.name === name) ??
      workspaceTags.find(isNamed(name)) ??
      (await api.createTag({ name, noteId: note.id }))
    if (!workspaceTags.some(({ id }) => id === tag.id)) workspaceTags.push(tag)
    // "Work" and "work" can lead to the same tag, which is then added once.
    if (tags.some(({ id }) => id === tag.id)) continue
    await api.addTagToNote(note.id, tag.id)
    tags.push({ id: tag.id, name: tag.name, color: tag.color })
  }
  return tags
}
