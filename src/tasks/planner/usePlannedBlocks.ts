import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { followList } from '@/api/followList'
import type { PlannedBlock } from '@/api/routes/taskPlans'
import type { TextIn } from '@/i18n'
import { toast } from '@/shell/feedback'
import { refusalText } from '@/workspace/workspaces'
import { useFreshLoad } from '../panels/useFreshLoad'
import { dayRangeIso } from '../planning/planner'
import { listTimeBlocks } from '../planning/requests'
import './texts'

/** The stored time blocks of a day. Changes from other devices are loaded while `isShown`, but not while `isEditing`. */
export function usePlannedBlocks(day: string, { isShown, isEditing }: { isShown: boolean; isEditing: boolean }) {
  const { t } = useTranslation()
  const [storedBlocks, setStoredBlocks] = useState<readonly PlannedBlock[]>([])
  /** false: the day was never loaded on this device, so its content is unknown. */
  const [isDayLoaded, setDayLoaded] = useState(false)
  const loadedDay = useRef('')
  const [isLoading, setLoading] = useState(true)
  const [savedCount, setSavedCount] = useState(0)
  const { loadFresh, markChanged } = useFreshLoad()

  const load = useCallback(
    async (isForeground: boolean): Promise<boolean> => {
      if (isForeground) setLoading(true)
      let isFresh = false
      try {
        const answer = await loadFresh(() => listTimeBlocks(dayRangeIso(day)))
        if (!answer) return true
        isFresh = answer.value.isFresh
        // Keeps the shown blocks while the server can't be reached.
        if (isFresh || loadedDay.current !== day) {
          setStoredBlocks(answer.value.response?.blocks ?? [])
          setDayLoaded(answer.value.response !== null)
          loadedDay.current = day
        }
      } catch (error) {
        console.error('[TaskTimePlanner] load failed', error)
        if (isForeground) toast.error(t('timePlanner.loadFailed'))
      }
      setLoading(false)
      return isFresh
    },
    [loadFresh, day, t],
  )

  const refresh = useEffectEvent(async () => !isEditing && load(false))

  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of language must not reload the day
  useEffect(() => {
    if (!isShown) return
    void load(true)
    const onFocus = () => void refresh()
    window.addEventListener('focus', onFocus)
    const stopFollowing = followList('plans', () => refresh())
    return () => {
      window.removeEventListener('focus', onFocus)
      stopFollowing()
    }
  }, [isShown, day])

  // Reloads after a change, which also updates the copy for offline use.
  useEffect(() => void (savedCount > 0 && refresh()), [savedCount])

  /** Sends a change to the day's blocks and reports the result. */
  const change = async (send: () => Promise<void>, logMessage: string, failureKey: TextIn<'timePlanner'>) => {
    markChanged()
    try {
      await send()
      setSavedCount((before) => before + 1)
    } catch (error) {
      console.error(`[TaskTimePlanner] ${logMessage}`, error)
      toast.error(refusalText(error, t(`timePlanner.${failureKey}`)))
      // The server may have applied the change despite the error.
      if (!isEditing) void load(false)
    }
    markChanged()
  }

  return { storedBlocks, setStoredBlocks, isDayLoaded, isLoading, load, change }
}
