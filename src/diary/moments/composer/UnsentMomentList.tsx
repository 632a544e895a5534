import { CloudOff, PencilLine } from 'lucide-react'
import { useEffect, useReducer, useSyncExternalStore } from 'react'
import { useTranslation } from 'react-i18next'
import type { UnsentRecord } from '@/offline'
import { Button } from '@/ui/Button'
import { momentPlainText } from '../media'
import { convertChangeToNewMoment, isMomentDeleted } from '../momentChange'
import type { NewMoment } from '../newMoment'
import { isOnTheWay, onSending } from '../sending'
import { listChanges, type UnsentMomentRecord } from '../unsentMoments'
import '@/diary/texts'

interface KeptEntriesProps {
  unsent: NewMoment
  /** Listed moments show their unsent changes themselves. */
  isListed(id: string): boolean
  onShow(moment: { id: string; createdAt: string }): void
}

/** Unsent moments below the composer: drafts of closed windows or other days, and those waiting for the server. */
export function UnsentMomentList({ unsent, isListed, onShow }: KeptEntriesProps) {
  const { t } = useTranslation()
  useSyncExternalStore(unsent.subscribe, unsent.currentId)
  const [, look] = useReducer((count: number) => count + 1, 0)
  useEffect(() => onSending(look), [])
  const others = unsent.listOthers().filter(({ id }) => !isOnTheWay(id))
  const changes = listChanges(unsent.workspaceId).filter(({ id }) => !isListed(id))
  const goOnWith = async ({ id, content: { createdAt = '' } }: UnsentRecord<UnsentMomentRecord>) => {
    // Without an answer, the timeline shows the error.
    const isDeleted = await isMomentDeleted({ id, createdAt }, unsent.workspaceId).catch(() => false)
    if (!isDeleted) {
      onShow({ id, createdAt })
      return
    }
    const free = await convertChangeToNewMoment(id)
    const record = unsent.listOthers().find((other) => other.id === free)
    if (record) unsent.goOn(record)
  }

  if (others.length + changes.length === 0) return null
  return (
    <ul aria-label={t('diary.keptHere')} className="mt-2 divide-y divide-line rounded-card border border-line">
      {others.map((record) => {
        const isPosted = record.content.postedAt !== undefined
        return (
          <KeptEntry
            key={record.id}
            record={record}
            state={t(isPosted ? 'diary.waitsForServer' : 'diary.notPosted')}
            action={t(isPosted ? 'diary.edit' : 'diary.goOn')}
            onAct={() => unsent.goOn(record)}
          />
        )
      })}
      {changes.map((record) => (
        <KeptEntry
          key={record.id}
          record={record}
          state={t('diary.changeNotSaved')}
          action={t('diary.goOn')}
          onAct={() => void goOnWith(record)}
        />
      ))}
    </ul>
  )
}

interface KeptEntryProps {
  record: UnsentRecord<UnsentMomentRecord>
  state: string
  action: string
  onAct(): void
}

function KeptEntry({ record, state, action, onAct }: KeptEntryProps) {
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
          {state}
          {time && ` · ${time.replace('T', ' ')}`}
        </span>
      </span>
      <Button size="sm" variant="ghost" onClick={onAct}>
        {action}
      </Button>
    </li>
  )
}
