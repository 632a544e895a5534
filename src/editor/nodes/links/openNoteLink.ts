import { findLinkedBlock } from '@/api/routes/blocks'
import { type NoteLinkTarget, parseNoteLink } from '@/content/noteLink'
import { announce, type SornaEvents } from '@/lib/events'
import { type PendingBlockNavigation, storeBlockNavigation } from './blockNavigation'

/** Counter that cancels an earlier request whose block is still being looked up. */
let requestCount = 0

/** Opens the linked note. Returns false if `href` isn't a note link. */
export function openNoteLink(href: string): boolean {
  const target = parseNoteLink(href)
  if (!target) return false
  requestCount += 1
  const requestId = requestCount
  if (target.blockId === null) sendOpenRequest({ ...target, href, redirected: false })
  else {
    void resolveBlockLink(href, target).then((resolved) => {
      if (requestId === requestCount) sendOpenRequest({ ...resolved, href })
    })
  }
  return true
}

type NoteLinkOpenRequest = SornaEvents['sorna:open-note-link']

/** An editor that already shows the note scrolls at once; a new one reads the block from the session storage. */
function sendOpenRequest(request: NoteLinkOpenRequest): void {
  const { noteId, blockId } = request
  const pending: PendingBlockNavigation | null = blockId ? { noteId, blockId, createdAt: Date.now() } : null
  storeBlockNavigation(pending)
  if (pending) announce('sorna:block-navigation', pending)
  announce('sorna:open-note-link', request)
}

/** Looks up the note that contains the block now. On errors, returns the target as written in the link. */
async function resolveBlockLink(
  href: string,
  target: NoteLinkTarget,
): Promise<NoteLinkTarget & { redirected: boolean }> {
  const asWritten = { ...target, redirected: false }
  try {
    const response = await findLinkedBlock(href)
    if (!response) return asWritten
    const noteId = typeof response.note?.id === 'string' ? response.note.id : target.noteId
    const foundBlockId = response.block?.blockId
    const isRedirected = response.redirect?.redirected === true
    const blockId = typeof foundBlockId === 'string' ? foundBlockId : isRedirected ? null : target.blockId
    return { noteId, blockId, redirected: isRedirected }
  } catch {
    return asWritten // no network, or no answer in time
  }
}
