import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { followList } from '@/api/followList'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { useFreshLoad } from './useFreshLoad'

const consoleNames = { myDay: 'MyDay', timePlanner: 'TaskTimePlanner' }

/** What is planned for a day. Changes from other devices are loaded while `isShown`, but not while `isEditing`. */
export function useDayRecord<T>(
  panel: keyof typeof consoleNames,
  day: string,
  read: () => Promise<{ value: T; isKnown: boolean; isFresh: boolean }>,
  { isShown = true, isEditing = false } = {},
) {
  const [value, setValue] = useState<T>()
  /** false: the day was never loaded on this device, so its content is unknown. */
  const [isKnown, setKnown] = useState(false)
  const [isLoading, setLoading] = useState(true)
  const [reloadCount, setReloadCount] = useState(0)
  const loadedDay = useRef('')
  const { loadFresh, markChanged } = useFreshLoad()

  /** Resolves to false if the value may be outdated. */
  const load = async (isForeground: boolean): Promise<boolean> => {
    if (isForeground) setLoading(true)
    let isFresh = false
    try {
      const answer = await loadFresh(read)
      if (!answer) return true
      isFresh = answer.value.isFresh
      // Keeps the shown value while the server can't be reached.
      if (isFresh || loadedDay.current !== day) {
        setValue(answer.value.value)
        setKnown(answer.value.isKnown)
        loadedDay.current = day
      }
    } catch (error) {
      console.error(`[${consoleNames[panel]}] load failed`, error)
      if (isForeground) toast.error(t(`${panel}.loadFailed`))
    }
    setLoading(false)
    return isFresh
  }

  const refresh = useEffectEvent(async () => !isEditing && load(false))

  // biome-ignore lint/correctness/useExhaustiveDependencies: rendering again must not reload the day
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

  useEffect(() => void (reloadCount > 0 && refresh()), [reloadCount])
  /** Waits for the next render, since a change may have ended the editing. */
  const reloadAfterChange = () => setReloadCount((before) => before + 1)

  return { value, setValue, isKnown, isLoading, load, markChanged, reloadAfterChange }
}
