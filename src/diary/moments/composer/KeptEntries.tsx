/*
 * Lists the entries that `unsent` keeps besides the current one, with a button that hands an entry
 * back through `goOn`. The entries are read anew on each render, and renders are triggered by
 * sending events and by the window getting the focus. With nothing to list, it renders nothing.
 */
import { CloudOff, PencilLine } from 'lucide-react'
import { useEffect, useReducer } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { momentPlainText } from '../media'
import { isOnTheWay, onSending } from '../sending'
import type { NewMoment } from '../unsent'

/** Below the composer: what was begun in a window that is gone or for another day, and what waits for the server. */
export function KeptEntries({ unsent }: { unsent: NewMoment }) {
  const { t } = useTranslation()
  // The count itself is never used. Raising it makes React render again, which reads the entries
  // again.
  const [, look] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    const stop = onSending(look)
    // Another window may have left something.
    window.addEventListener('focus', look)
    // Both registrations have to end on unmount, or `look` would still be called for a list that
    // is gone.
    return () => {
      stop()
      window.removeEventListener('focus', look)
    }
  }, [])
  // Entries on their way are hidden, so that they get no button to continue them meanwhile.
  const others = unsent.listOthers().filter(({ id }) => !isOnTheWay(id))
  if (others.length === 0) return null
  return (
    <ul aria-label={t('fixed.diary.keptHere')} className="mt-2 divide-y divide-line rounded-card border border-line">
      {others.map((record) => {
        // `postedAt` separates entries that wait for the server from those not posted. It decides
        // on the icon, the label and the button's text.
        const { text, time, media, postedAt } = record.words
        const Icon = postedAt ? CloudOff : PencilLine
        return (
          <li key={record.id} className="flex items-center gap-2.5 py-1 pr-1 pl-3.5">
            <Icon aria-hidden className="size-3.5 shrink-0 text-tertiary" />
            <span className="min-w-0 flex-1 py-1">
              <span className="block truncate">
                {momentPlainText({ contentText: text }) || t('fixed.diary.mediaCount', { count: media.length })}
              </span>
              <span className="block truncate text-sm text-tertiary">
                {t(postedAt ? 'fixed.diary.waitsForServer' : 'fixed.diary.notPosted')}
                {time && ` · ${time.replace('T', ' ')}`}
              </span>
            </span>
            <Button size="sm" variant="ghost" onClick={() => unsent.goOn(record)}>
              {t(postedAt ? 'diary.edit' : 'fixed.diary.goOn')}
            </Button>
          </li>
        )
      })}
    </ul>
  )
}
