import { useEffect, useEffectEvent } from 'react'
import { announce } from '@/lib/events'
import { exitNativeApp, isHarmonyOS, isNativeApp, onBackButton } from '@/platform/nativeApp'
import { closeTopLayer } from '@/ui/layers'

interface BackButtonOptions {
  mobileView: 'list' | 'editor'
  onBackToList(): void
}

const maxPressGap = 2000

/** The phone's back button closes dialogs, then goes to the list. Two quick presses there close the app. */
export function useAndroidBackButton({ mobileView, onBackToList }: BackButtonOptions): void {
  /** false: there is nothing to go back to. */
  const goBack = useEffectEvent(() => {
    if (mobileView === 'editor') onBackToList()
    return mobileView === 'editor'
  })

  useEffect(() => {
    if (!isNativeApp() || isHarmonyOS()) return
    let lastPress = Number.NEGATIVE_INFINITY
    return onBackButton(() => {
      if (closeTopLayer() || goBack()) return
      const now = Date.now()
      const isSecond = now - lastPress < maxPressGap
      lastPress = now
      if (!isSecond) return
      // Unsaved text is stored on the device, and sent at the next start at the latest.
      announce('sorna:before-note-switch')
      void exitNativeApp()
    })
  }, [])
}
