import { useEffect } from 'react'
import { getNativePlatform, isHarmonyOS, isNativeApp, updateStatusBar } from './nativeApp'

/** Pixels, if the phone doesn't report the height of its status bar. */
const defaultHeight = 28
const navigationBarHeight = 24

/** In the phone app, keeps the system's bars from covering the page, and gives them the colours of the theme. */
export function useNativeStatusBar(): void {
  useEffect(() => {
    if (!isNativeApp() || isHarmonyOS()) return
    const disableOverlay = () => updateStatusBar((bar) => bar.setOverlaysWebView({ overlay: false }))
    void disableOverlay()
    // Some systems ignore the first request while the app is starting.
    const retryTimer = setTimeout(disableOverlay, 500)
    const stopMeasuring = getNativePlatform() === 'android' ? watchInsets() : () => {}
    paintStatusBar()
    const themeObserver = new MutationObserver(paintStatusBar)
    themeObserver.observe(document.documentElement, { attributeFilter: ['class'] })
    return () => {
      clearTimeout(retryTimer)
      stopMeasuring()
      themeObserver.disconnect()
    }
  }, [])
}

function paintStatusBar(): void {
  const isDark = document.documentElement.classList.contains('dark')
  void updateStatusBar((bar) => bar.setStyle({ style: isDark ? 'DARK' : 'LIGHT' }))
  void updateStatusBar((bar) => bar.setBackgroundColor({ color: isDark ? '#0d1117' : '#ffffff' }))
}

function watchInsets(): () => void {
  function updateInsets(): void {
    const { style } = document.documentElement
    style.setProperty('--android-status-bar-height', `${measureTopInset() || defaultHeight}px`)
    style.setProperty('--android-nav-bar-height', `${navigationBarHeight}px`)
  }
  updateInsets()
  window.visualViewport?.addEventListener('resize', updateInsets)
  window.addEventListener('orientationchange', updateInsets)
  return () => {
    window.visualViewport?.removeEventListener('resize', updateInsets)
    window.removeEventListener('orientationchange', updateInsets)
  }
}

function measureTopInset(): number {
  const probe = document.createElement('div')
  probe.style.cssText =
    'position:fixed;top:0;left:0;width:0;height:env(safe-area-inset-top,0px);visibility:hidden;pointer-events:none'
  document.body.append(probe)
  const { height } = probe.getBoundingClientRect()
  probe.remove()
  return height
}
