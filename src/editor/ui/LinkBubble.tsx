/*
 * Draws the floating bar of a link: its address, a button to open or download it and, for links in
 * the text, buttons to edit and remove it. The address decides the route, as notes, attachments
 * and other links are each opened by a different helper. Whether the bar is shown is up to
 * `menus`: the pointer entering or leaving the bar keeps it open or closes it soon, and editing or
 * removing the link clears it.
 */
import clsx from 'clsx'
import { Download, ExternalLink, Pencil, Unlink } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { resolveAttachmentUrl } from '@/api'
import { isDownloadAllowed } from '@/api/attachmentAccess'
import { isAllowedLinkHref } from '@/content/linkUrls'
import { downloadAttachment } from '@/files/download'
import { toast } from '@/shell/feedback'
import { openLinkExternally } from '../commands/selection'
import { useRichTextEditor } from '../editorContext'
import { openAttachmentLink, openNoteAddress } from '../linkClicks'
import { editLink, removeLink } from '../links'
import { FloatingBar } from './FloatingBar'
import { ToolbarButton, ToolbarDivider } from './ToolbarButton'
import type { BubbleMenus, LinkMenu } from './trackBubbleMenus'
import '../texts'

export function LinkBubble({ menu, menus }: { menu: LinkMenu; menus: BubbleMenus }) {
  const { t } = useTranslation()
  const { session } = useRichTextEditor()
  const { href, filename, source, from, to } = menu
  const isAttachment = href.startsWith('/api/attachments/')
  // A hovered link can be away from the cursor, so its own range goes to the edit and remove
  // commands. For other sources they get no range.
  const range = source === 'hover' ? { from, to } : undefined
  /** Links in footnotes are edited with the footnote's source. */
  const isInText = from < to

  // Used by the address and by the open button. For an attachment only the address leads here,
  // because its button downloads instead.
  const open = () => {
    if (href.startsWith('note:')) openNoteAddress(session, href)
    else if (isAttachment) openAttachmentLink(session, href)
    else openLinkExternally(href)
  }

  const download = async () => {
    // Called straight from a click, with nothing to catch a rejection, so a failure ends here: the
    // details go to the console and the user gets a message.
    try {
      await downloadAttachment(href, filename)
    } catch (error) {
      console.error('[editor] download failed:', error)
      toast.error(t('editor.downloadFailed'))
    }
  }

  const addressClass = 'min-w-0 max-w-40 truncate px-1.5 text-sm'
  return (
    <FloatingBar
      position={menu}
      label={t('editor.linkTools')}
      onMouseEnter={menus.keepLinkOpen}
      onMouseLeave={menus.closeLinkSoon}
    >
      {isAllowedLinkHref(href) ? (
        <a
          href={isAttachment ? resolveAttachmentUrl(href) : href}
          target="_blank"
          rel="noopener noreferrer"
          title={href}
          onClick={(event) => {
            // Without this the browser would also follow the href in a new tab. The click has to
            // go through open(), which handles notes and attachments in their own way.
            event.preventDefault()
            open()
          }}
          className={clsx(addressClass, 'text-accent-strong hover:underline')}
        >
          {href}
        </a>
      ) : (
        <span title={href} className={clsx(addressClass, 'text-tertiary')}>
          {href}
        </span>
      )}
      <ToolbarDivider />
      {isAttachment ? (
        isDownloadAllowed(href) && (
          <ToolbarButton title={t('tiptap.linkDownload')} onClick={download}>
            <Download />
          </ToolbarButton>
        )
      ) : (
        <ToolbarButton title={t('tiptap.linkOpen')} disabled={!isAllowedLinkHref(href)} onClick={open}>
          <ExternalLink />
        </ToolbarButton>
      )}
      {isInText && (
        <>
          <ToolbarButton
            title={t('tiptap.linkEdit')}
            onClick={() => {
              // The bar closes before editing starts. The range was computed during rendering, so
              // clearing the menu doesn't lose it.
              menus.link.set(null)
              void editLink(session, range)
            }}
          >
            <Pencil />
          </ToolbarButton>
          <ToolbarButton
            title={t('tiptap.linkRemove')}
            onClick={() => {
              menus.link.set(null)
              removeLink(session, range)
            }}
          >
            <Unlink />
          </ToolbarButton>
        </>
      )}
    </FloatingBar>
  )
}
