/*
 * Lets the user choose when unlocked folders are locked again, and lock them all at once. The idle
 * time and the background switch are read from and written to the user preferences, with no local
 * copies that could differ from them. The number of unlocked folders comes from useUnlockedCount,
 * which follows an event, and it also decides whether the button is enabled.
 */
import { Clock, Lock } from 'lucide-react'
import { useEffect, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getUnlockedFolderIds, lockAllFolders } from '@/api/folderUnlock'
import { BACKGROUND_LOCK_DELAY_MS } from '@/auth/folderAutoLock'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { on } from '@/lib/events'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Select } from '@/ui/Select'
import { Switch } from '@/ui/Switch'
import { SecuritySection } from './SecuritySection'
import './texts'

/**
 * Minutes offered in the select. Each number needs its own text, e.g. 15 is labelled by
 * security.idle15, so a new entry requires a new text. The select works with strings: 15 is passed
 * as "15" and turned back by Number() on change.
 */
const idleMinutes = [0, 5, 15, 30, 60] as const

export function FolderAutoLockSection() {
  const { t } = useTranslation()
  const id = useId()
  const { prefs, setPref } = useUserPreferences()
  const unlockedCount = useUnlockedCount()

  // Leaves the count alone, which is read again when the event in useUnlockedCount arrives.
  const lockAll = () => {
    lockAllFolders({ reason: 'manual', broadcast: true })
    toast.success(t('security.lockedAll'))
  }
  return (
    <SecuritySection icon={<Lock />} title={t('security.autoLock')} description={t('security.autoLockHint')}>
      <div className="divide-y divide-line [&>*]:flex [&>*]:items-center [&>*]:gap-x-6 [&>*]:gap-y-2.5 [&>*]:py-3.5 [&>:last-child]:pb-0">
        <div className="max-sm:flex-wrap">
          <div className="min-w-0 flex-1">
            <label htmlFor={`${id}-idle`} className="flex items-center gap-1.5 font-medium">
              <Clock className="size-3.5 text-tertiary" />
              {t('security.idle')}
            </label>
            <p className="mt-0.5 text-sm text-tertiary">{t('security.idleHint')}</p>
          </div>
          <Select
            id={`${id}-idle`}
            value={`${prefs.folderAutoLockMinutes}`}
            options={idleMinutes.map((minutes) => ({
              value: `${minutes}` as const,
              label: t(`security.idle${minutes}`),
            }))}
            onValueChange={(value) =>
              setPref('folderAutoLockMinutes', Number(value) as typeof prefs.folderAutoLockMinutes)
            }
            className="sm:w-[250px]"
          />
        </div>
        <label htmlFor={`${id}-background`}>
          <span className="min-w-0 flex-1">
            <span id={`${id}-background-name`} className="block font-medium">
              {t('security.background')}
            </span>
            <span id={`${id}-background-hint`} className="mt-0.5 block text-sm text-tertiary">
              {t('security.backgroundHint', { minutes: BACKGROUND_LOCK_DELAY_MS / 60_000 })}
            </span>
          </span>
          <Switch
            id={`${id}-background`}
            aria-labelledby={`${id}-background-name`}
            aria-describedby={`${id}-background-hint`}
            checked={prefs.folderLockOnBackground}
            onCheckedChange={(checked) => setPref('folderLockOnBackground', checked)}
          />
        </label>
        <div>
          <div className="min-w-0 flex-1">
            <p className="font-medium tabular-nums">{t('security.unlocked', { count: unlockedCount })}</p>
            <p className="mt-0.5 text-sm text-tertiary">{t('security.unlockedHint')}</p>
          </div>
          <Button variant="outline" disabled={unlockedCount === 0} onClick={lockAll}>
            {t('security.lockAll')}
          </Button>
        </div>
      </div>
    </SecuritySection>
  )
}

/**
 * The unlocked ids are kept outside React, so the number is read once on mounting and again on
 * each event.
 */
function useUnlockedCount(): number {
  const [count, setCount] = useState(() => getUnlockedFolderIds().size)
  // The event is only a signal: the whole set is counted anew instead of adding or subtracting, so
  // repeated events can't make the number drift. What on() returns becomes the cleanup of the
  // effect.
  useEffect(() => on('sorna:knowledge-tree-password-session-changed', () => setCount(getUnlockedFolderIds().size)), [])
  return count
}
