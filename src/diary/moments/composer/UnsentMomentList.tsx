/*
 * Lists new moments other than the one in the composer, followed by unsaved changes of existing
 * moments that the timeline doesn't list. A new moment is continued directly in the composer. For
 * a change, it is first asked whether its moment was deleted: if not, `onShow` receives the
 * moment, otherwise the change is converted into a new moment and continued in the composer.
 */
import { CloudOff, PencilLine } from 'lucide-react'
import { useEffect, useReducer, useSyncExternalStore } from 'react'
import { useTranslation } from 'react-i18next'
import type { UnsentRecord } from '@/offline'
import { Button } from '@/ui/Button'
import { momentPlainText } from '../media'
import { convertChangeToNewMoment, isMomentDeleted } from '../momentChange'
import type { NewMoment } from '../newMoment'
import { addMomentListener, isBeingSent } from '../sending'
import { listChanges, type MomentDraft } from '../unsentMomentStore'
import '@/diary/texts'

interface UnsentMomentListProps {
  newMoment: NewMoment
  /** Listed moments show their unsent changes themselves. */
  isListed(id: string): boolean
  /**
   * Gets `createdAt` as well as the id; it is '' if the change doesn't contain one.
   */
  onShow(moment: { id: string; createdAt: string }): void
}

/** Unsent moments below the composer: drafts of closed windows or other days, and those waiting for the server. */
export function UnsentMomentList({ newMoment, isListed, onShow }: UnsentMomentListProps) {
  const { t } = useTranslation()
  // The returned id isn't needed. The subscription renders the list again when the composer turns
  // to another draft, since `listOthers` may then return different records.
  useSyncExternalStore(newMoment.subscribe, newMoment.getCurrentId)
  const [, rerender] = useReducer((count: number) => count + 1, 0)
  // Both lists are read from the stores while rendering, so a notification has no more to do than
  // cause a render.
  useEffect(() => addMomentListener(rerender), [])
  // A moment being sent is left out, so that it can't be continued from here meanwhile.
  const otherRecords = newMoment.listOthers().filter(({ id }) => !isBeingSent(id))
  const changes = listChanges(newMoment.workspaceId).filter(({ id }) => !isListed(id))
  const continueChange = async ({ id, content: { createdAt = '' } }: UnsentRecord<MomentDraft>) => {
    // Without an answer, the timeline shows the error.
    const isDeleted = await isMomentDeleted({ id, createdAt }, newMoment.workspaceId).catch(() => false)
    if (!isDeleted) {
      onShow({ id, createdAt })
      return
    }
    // From here on the moment is gone from the server, so its change can live on only as a new
    // moment.
    const newId = await convertChangeToNewMoment(id)
    // Read again, because `otherRecords` dates from before the conversion. If the new record isn't
    // found, the composer stays as it is.
    const record = newMoment.listOthers().find((other) => other.id === newId)
    if (record) newMoment.continueDraft(record)
  }

  if (otherRecords.length + changes.length === 0) return null
  return (
    <ul aria-label={t('diary.keptHere')} className="mt-2 divide-y divide-line rounded-card border border-line">
      {otherRecords.map((record) => {
        const isPosted = record.content.postedAt !== undefined
        return (
          <UnsentMomentItem
            key={record.id}
            record={record}
            stateLabel={t(isPosted ? 'diary.waitsForServer' : 'diary.notPosted')}
            actionLabel={t(isPosted ? 'diary.edit' : 'diary.goOn')}
            onAction={() => newMoment.continueDraft(record)}
          />
        )
      })}
      {changes.map((record) => (
        <UnsentMomentItem
          key={record.id}
          record={record}
          stateLabel={t('diary.changeNotSaved')}
          actionLabel={t('diary.goOn')}
          onAction={() => void continueChange(record)}
        />
      ))}
    </ul>
  )
}

interface UnsentMomentItemProps {
  record: UnsentRecord<MomentDraft>
  stateLabel: string
  actionLabel: string
  onAction(): void
}

/**
 * Shows the plain text of the record or, if that is empty, as with pictures alone, the number of
 * its media. The second line gets the time appended if one was chosen.
 */
function UnsentMomentItem({ record, stateLabel, actionLabel, onAction }: UnsentMomentItemProps) {
  const { t } = useTranslation()
  const { text, time, media, postedAt } = record.content
  const Icon = postedAt ? CloudOff : PencilLine
  return (
    <li className="flex items-center gap-2.5 py-1 pr-1 pl-3.5">
      <Icon aria-hidden className="size-3.5 shrink-0 text-tertiary" />
      <span className="min-w-0 flex-1 py-1">
        <span className="block truncate">
          {momentPlainText({ contentText: text }) || t('diary.mediaCount', { count: media.length })}
        </span>
        <span className="block truncate text-sm text-tertiary">
          {stateLabel}
          {time && ` · ${time.replace('T', ' ')}`}
        </span>
      </span>
      <Button size="sm" variant="ghost" onClick={onAction}>
        {actionLabel}
      </Button>
    </li>
  )
}
