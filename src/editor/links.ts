import { getMarkAttributes } from '@tiptap/core'
import { t } from '@/i18n'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { showConfirmDialog, showPromptDialog, toast } from '@/shell/feedback'
import type { EditorSession } from './editorSession'
import './texts'

export interface DetectedTarget {
  type: 'phone' | 'url'
  value: string
  href: string
}

const emptyAddress = 'https://'

export function detectPhoneOrUrl(text: string, isTouch = isTouchDevice()): DetectedTarget | null {
  const phone = isTouch && /(?<!\d)1[3-9]\d{9}(?!\d)/.exec(text)?.[0] // a Chinese mobile number
  if (phone) return { type: 'phone', value: phone, href: `tel:${phone}` }
  const match = /\b(?:https?:\/\/|www\.)[^\s<>"'`，。！？；：（）【】]*/i.exec(text)?.[0]
  const url = match?.replace(/[.,!?;:]+$/, '')
  return url ? { type: 'url', value: url, href: ensureHttpScheme(url) } : null
}

/** Opens the address, or calls the number after a confirmation. */
export async function openDetectedTarget({ type, value, href }: DetectedTarget): Promise<void> {
  if (type === 'url') window.open(href, '_blank', 'noopener,noreferrer')
  else if (await showConfirmDialog({ title: t('tiptap.dialConfirm', { phone: value }) })) location.href = href
}

function ensureHttpScheme(address: string): string {
  const trimmed = address.trim()
  return /^https?:\/\//i.test(trimmed) ? trimmed : `https://${trimmed}`
}

export function isHttpUrl(text: string): boolean {
  try {
    return ['http:', 'https:'].includes(new URL(text.trim()).protocol)
  } catch {
    return false
  }
}

interface ParsedLink {
  address: string
  href: string
  title: string | null
}

/** Parses `address` or `address "title"`. The scheme is optional for web addresses. */
export function parseLinkInput(input: string): ParsedLink {
  const text = input.trim()
  const [, address = text, title = ''] = /^(\S+)(?:\s+"([^"]*)")?$/.exec(text) ?? []
  const isComplete = /^(?:(?:https?|mailto|tel|sms|note):|\/|#)/i.test(address)
  return { address, href: isComplete ? address : `https://${address}`, title: title || null }
}

/** Opens the link dialog for the selection or the given range. An empty address removes the link. */
export async function editLink(session: EditorSession, range?: { from: number; to: number }): Promise<void> {
  const { editor } = session
  if (!editor) return
  if (range && range.from < range.to) editor.commands.setTextSelection(range)
  const { href, title } = getMarkAttributes(editor.state, 'link')
  const anchor = session.anchors.create()
  try {
    const answer = await showPromptDialog({
      title: t('tiptap.link'),
      placeholder: t('editor.linkPlaceholder'),
      defaultValue: href ? `${href}${title ? ` "${title}"` : ''}` : emptyAddress,
      confirmText: t('common.confirm'),
      allowEmpty: true,
    })
    // The unchanged default value isn't an address.
    if (answer === null || answer.trim() === emptyAddress) return
    if (!anchor?.active || !session.editor) {
      toast.error(t('tiptap.attachmentInsertPositionLost'))
      return
    }
    const { from, to } = anchor
    const chain = editor.chain().focus().setTextSelection({ from, to })
    if (!answer.trim()) {
      chain.extendMarkRange('link').unsetLink().run()
      return
    }
    const link = parseLinkInput(answer)
    const attrs = { href: link.href, title: link.title }
    if (from === to && !href) {
      chain
        .insertContent({ type: 'text', text: link.address, marks: [{ type: 'link', attrs }] })
        .unsetMark('link')
        .run()
    } else chain.extendMarkRange('link').setLink(attrs).run()
  } finally {
    session.anchors.release(anchor)
  }
}
