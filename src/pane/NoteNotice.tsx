import { useTranslation } from 'react-i18next'
import type { Note } from '@/api/records'
import { Button } from '@/ui/Button'
import type { NoteController } from './controller'
import { isFullHtmlDocument } from './html/htmlNote'
import type { NoteActions } from './noteActions'

/** One line above the title for a note that takes no text: why, and the way out. */
export function NoteNotice({
  note,
  controller,
  actions,
}: {
  note: Note
  controller: NoteController
  actions: NoteActions
}) {
  const { t } = useTranslation()
  const notice = () => {
    if (note.isTrashed) return [t('fixed.pane.inTrash'), t('fixed.pane.restore'), actions.restore] as const
    if (note.isLocked) return [t('fixed.pane.isLocked'), t('fixed.pane.unlock'), actions.toggleLock] as const
    if (!controller.isHtmlView) return null
    const banner = isFullHtmlDocument(note.content) ? 'fullPageBanner' : 'banner'
    return [t(`editor.htmlPreview.${banner}`), t('editor.htmlPreview.switchToEdit'), controller.toggleHtmlView] as const
  }
  const [text, wayOut, leave] = notice() ?? []
  if (!text) return null
  return (
    <div
      role="status"
      style={{ minHeight: note.isLocked ? 'var(--editor-toolbar-height)' : undefined }}
      className="flex shrink-0 items-center gap-3 border-line border-b bg-hover px-5 py-1 text-secondary max-md:px-4"
    >
      <span className="min-w-0 flex-1">{text}</span>
      {controller.isWritable && (
        <Button size="sm" variant="outline" onClick={leave}>
          {wayOut}
        </Button>
      )}
    </div>
  )
}
