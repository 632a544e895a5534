import { api } from '@/api'

/** What a block of another note says, for pages that can't ask later. null: it is gone, or nobody answers. */
export async function readEmbeddedBlock(href: string): Promise<{ title: string; text: string } | null> {
  try {
    const { note, block } = await api.resolveNoteLink(href)
    return block && { title: note.title, text: block.plainText }
  } catch {
    return null
  }
}
