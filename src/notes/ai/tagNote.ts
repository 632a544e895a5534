import { api } from '@/api'
import type { Note, NoteTag } from '@/api/records'
import { getTagsFor } from '@/api/routes/tags'

/** Adds tags to a note by name, creates the missing ones, and returns all tags of the note. */
export async function tagNote(note: Pick<Note, 'id'>, names: readonly string[]): Promise<NoteTag[]> {
  const known = await getTagsFor(note.id)
  const { tags: carried = [] } = await api.getNoteSlim(note.id)
  const isNamed = (name: string) => (tag: NoteTag) => tag.name.toLowerCase() === name.toLowerCase()
  const tags = [...carried]
  for (const name of names) {
    const tag =
      known.find((one) => one.name === name) ??
      known.find(isNamed(name)) ??
      (await api.createTag({ name, noteId: note.id }))
    if (!known.some(({ id }) => id === tag.id)) known.push(tag)
    if (tags.some(({ id }) => id === tag.id)) continue
    await api.addTagToNote(note.id, tag.id)
    tags.push({ id: tag.id, name: tag.name, color: tag.color })
  }
  return tags
}
