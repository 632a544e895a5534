import { api } from '@/api'

/** For static pages such as exports. Returns null if the block was deleted or the request fails. */
export async function readEmbeddedBlock(href: string): Promise<{ title: string; text: string } | null> {
  try {
    const { note, block } = await api.resolveNoteLink(href)
    return block && { title: note.title, text: block.plainText }
  } catch {
    return null
  }
}
