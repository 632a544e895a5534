import { type ChainedCommands, type Editor, getMarkAttributes } from '@tiptap/core'
import type { Attrs, MarkType, Node } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'
import { t } from '@/i18n'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { showConfirmDialog, showPromptDialog, toast } from '@/shell/feedback'
import type { EditorSession } from './editorSession'
import { keepSelectedText } from './keyboard/formattedSelection'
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
  // An address pasted behind the prefilled `https://` has two schemes.
  const text = input.trim().replace(/^(?:https?:\/\/)+(?=https?:\/\/)/i, '')
  const [, address = text, title = ''] = /^(\S+)(?:\s+"([^"]*)")?$/.exec(text) ?? []
  const isComplete = /^(?:(?:https?|mailto|tel|sms|note):|\/|#)/i.test(address)
  return { address, href: isComplete ? address : `https://${address}`, title: title || null }
}

interface Range {
  from: number
  to: number
}

/**
 * Opens the link dialog for the selection or the given range. An empty address removes the link. The caret moves only
 * behind selected text that was linked.
 */
export async function editLink(session: EditorSession, range?: Range): Promise<void> {
  const { editor } = session
  if (!editor) return
  const { href, title } = range ? linkAt(editor.state.doc, range.from) : getMarkAttributes(editor.state, 'link')
  const anchor = session.anchors.create(range?.from, range?.to)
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
    if (!answer.trim()) {
      removeLink(session, anchor)
      return
    }
    const link = parseLinkInput(answer)
    const attrs = { href: link.href, title: link.title }
    if (from === to && !href) {
      editor
        .chain()
        .focus()
        .setTextSelection(from)
        .insertContent({ type: 'text', text: link.address, marks: [{ type: 'link', attrs }] })
        .unsetMark('link')
        .run()
      return
    }
    changeLink(editor, anchor, (chain) => chain.setLink(attrs), !range && from < to)
  } finally {
    session.anchors.release(anchor)
    if (session.editor) keepSelectedText(editor.view)
  }
}

export function removeLink({ editor }: EditorSession, range?: Range): void {
  if (editor) changeLink(editor, range ?? editor.state.selection, (chain) => chain.unsetLink())
}

/** Attributes of the link at a position; {} without one. */
export const linkAt = (doc: Node, position: number): Attrs =>
  doc.nodeAt(position)?.marks.find(({ type }) => type.name === 'link')?.attrs ?? {}

/** Changes the whole link around the range. The selection stays, or the caret moves behind the link. */
function changeLink(
  editor: Editor,
  { from, to }: Range,
  change: (chain: ChainedCommands) => ChainedCommands,
  movesCaretBehind = false,
): void {
  const { selection } = editor.state
  const chain = editor.chain().focus(null, { scrollIntoView: false }).setTextSelection({ from, to })
  change(chain.extendMarkRange('link'))
    .command(({ tr }) => {
      const caret = TextSelection.create(tr.doc, tr.selection.to)
      tr.setSelection(movesCaretBehind ? caret : selection.map(tr.doc, tr.mapping))
      if (movesCaretBehind) tr.removeStoredMark(editor.schema.marks.link as MarkType)
      return true
    })
    .run()
}
