import { useEffect } from 'react'
import { t } from '@/i18n'
import { useLatest } from '@/lib/useLatest'
import { showConfirmDialog } from '@/shell/feedback'

/*
 * The Delete key moves notes to the trash. The focused row of the tree handles it first, then the note list on
 * `document`, and then the open note on `window`.
 */

/** The user may be typing in them. */
export const keyHandlingElements =
  'input, textarea, select, [contenteditable=""], [contenteditable="true"], [role="dialog"], [role="menu"]'
const maxListedTitles = 10

/** Doesn't call `onDelete` if the focused element handles keys itself. If it returns false, the key is passed on. */
export function useDeleteKey(scope: Document | Window, onDelete: (target: EventTarget | null) => boolean): void {
  const latest = useLatest(onDelete)
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Delete' || event.defaultPrevented || event.repeat) return
      if (event.target instanceof Element && event.target.closest(keyHandlingElements)) return
      if (latest.current(event.target)) event.preventDefault()
    }
    const controller = new AbortController()
    scope.addEventListener('keydown', onKeyDown as EventListener, { signal: controller.signal })
    return () => controller.abort()
  }, [scope])
}

/** Asks whether to move the notes to the trash, and names them. */
export function confirmTrash(notes: readonly { title: string }[]): Promise<boolean> {
  const titles = notes.slice(0, maxListedTitles).map(({ title }) => title || t('common.untitledNote'))
  if (notes.length > maxListedTitles) titles.push('…')
  const names = titles.join('\n')
  const isSingle = notes.length === 1
  return showConfirmDialog({
    title: isSingle ? t('sidebar.deleteNoteTitle') : `${t('noteList.trashSelected')} (${notes.length})`,
    description: isSingle ? `${names}\n\n${t('sidebar.deleteNoteConfirm')}` : names,
    confirmText: t('sidebar.confirmDeleteNote'),
    danger: true,
  })
}
