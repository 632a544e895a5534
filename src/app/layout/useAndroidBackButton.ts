import { useEffect } from 'react'
import { announce } from '@/lib/events'
import { useLatest } from '@/lib/useLatest'
import { exitNativeApp, isHarmonyOS, isNativeApp, onBackButton } from '@/platform/nativeApp'
import { closeTopLayer } from '@/ui/layers'

const secondPress = 2000

interface Place {
  mobileView: 'list' | 'editor'
  onBackToList(): void
}

/** The phone's back button closes what lies on top, then leads to the list; two quick presses there leave the app. */
export function useAndroidBackButton(place: Place): void {
  const latest = useLatest(place)
  useEffect(() => {
    if (!isNativeApp() || isHarmonyOS()) return
    let lastPress = Number.NEGATIVE_INFINITY
    return onBackButton(() => {
      if (closeTopLayer()) return
      const { mobileView, onBackToList } = latest.current
      if (mobileView === 'editor') {
        onBackToList()
        return
      }
      const now = Date.now()
      const isSecond = now - lastPress < secondPress
      lastPress = now
      if (!isSecond) return
      // What was typed last waits on this device until the next start, unless it still gets through.
      announce('sorna:before-note-switch')
      void exitNativeApp()
    })
  }, [])
}
