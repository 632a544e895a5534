import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { toast } from '@/shell/feedback'

const readingTime = 12_000

/** Words that waited here have come into a note that was thrown away meanwhile, where nobody would look for them. */
export function notifyNoteTrashed({ id, title }: Pick<Note, 'id' | 'title'>): void {
  toast.info(t('offline.conflict.inTrash', { title: title || t('offline.conflict.untitled') }), readingTime, {
    label: t('offline.conflict.openNote'),
    run: () => announce('sorna:open-note', { noteId: id }),
  })
}
