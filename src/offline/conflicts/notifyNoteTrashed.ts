import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { toast } from '@/shell/feedback'

const readingTime = 12_000 // ms

/** Notifies the user that their unsent text was saved in a note that is in the trash by now. */
export function notifyNoteTrashed({ id, title }: Pick<Note, 'id' | 'title'>): void {
  toast.info(t('offline.conflict.inTrash', { title: title || t('offline.conflict.untitled') }), readingTime, {
    label: t('offline.conflict.openNote'),
    run: () => announce('sorna:open-note', { noteId: id }),
  })
}
