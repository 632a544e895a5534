import { resolveAttachmentUrl } from '@/api'
import { showFileDetails } from '@/files/fileDialogs'
import { t } from '@/i18n'
import { copyTextToClipboard } from '@/platform/clipboard'
import { loadCode, toast } from '@/shell/feedback'
import type { EditorSession } from './editorSession'
import { isEditorWritable } from './isEditorWritable'
import { storeBlockNavigation } from './nodes/links/blockNavigation'
import './texts'

const attachmentHref = /^\/api\/attachments\/([0-9a-fA-F-]{36})/

const contactLabels = {
  mailto: 'editor.linkTargets.mail',
  tel: 'editor.linkTargets.phone',
  sms: 'editor.linkTargets.number',
} as const

/** Handles a click on a link in the text. Web links aren't opened here but from the link bubble. */
export function handleLinkClick(session: EditorSession, event: MouseEvent): boolean {
  const link = event.target instanceof Element ? event.target.closest('a') : null
  const href = link?.getAttribute('href') ?? ''
  if (!href) return false
  if (attachmentHref.test(href)) {
    event.preventDefault()
    openAttachmentLink(session, href)
    return true
  }
  const [, scheme = '', address = ''] = /^(mailto|tel|sms):([^?]*)/i.exec(href) ?? []
  if (scheme) {
    event.preventDefault()
    void copyContact(t(contactLabels[scheme.toLowerCase() as keyof typeof contactLabels]), address)
    return true
  }
  if (href.startsWith('note:')) {
    event.preventDefault()
    openNoteAddress(session, href)
    return true
  }
  return false
}

/** Opens an attachment in the file preview if its type is supported, otherwise in a new window. */
export function openAttachmentLink(session: EditorSession, href: string): void {
  const [, id] = attachmentHref.exec(href) ?? []
  async function replaceWordFile(file: File): Promise<void> {
    const command = await loadCode(() => import('./commands/replaceWordFile'))
    // The error keeps the dialog open, so that the user can try again.
    if (!command) throw new Error('replaceWordFile not loaded')
    await command.replaceWordFile(session, id as string, file)
  }
  const options = isEditorWritable(session.editor) ? { replaceWordFile } : undefined
  if (id && !session.isGuest() && showFileDetails(id, options)) return
  window.open(resolveAttachmentUrl(href), '_blank', 'noopener,noreferrer')
}

export function openNoteAddress(session: EditorSession, href: string): void {
  const [noteId, fragment] = href.slice('note:'.length).split('#')
  if (!noteId) return
  const blockId = fragment?.startsWith('blk:') ? fragment.slice('blk:'.length) : ''
  const now = Date.now()
  if (blockId && noteId === session.getNote().id) {
    session.blockTarget.set({ targetNoteId: noteId, blockId, timestamp: now })
  } else {
    // The editor of the other note reads the block id when it opens.
    storeBlockNavigation(blockId ? { noteId, blockId, createdAt: now } : null)
  }
  session.openNote(noteId)
}

async function copyContact(label: string, value: string): Promise<void> {
  if (await copyTextToClipboard(value)) {
    toast.success(t('app.labelled', { label: t('editor.linkTargetCopied', { label }), value }))
  } else toast.info(t('app.labelled', { label, value }))
}

/** File name of an attachment link: the `download` attribute, or the link text without paperclip and size. */
export function attachmentLinkName(link: Element): string {
  const text = link.textContent ?? ''
  return (
    link.getAttribute('download') ||
    /📎\s*(.+?)\s*\([^)]*\)\s*$/.exec(text)?.[1] ||
    text.replace(/^\s*📎\s*/, '').trim()
  )
}
