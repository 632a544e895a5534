import { useEffect } from 'react'
import { askStatusBar, getNativePlatform, isHarmonyOS, isNativeApp } from './nativeApp'

/** Pixels, if the phone doesn't report the height of its status bar. */
const usualHeight = 28
const navigationBarHeight = 24

/** In the phone app, keeps the system's bars from covering the page, and gives them the colours of the theme. */
export function useNativeStatusBar(): void {
  useEffect(() => {
    if (!isNativeApp() || isHarmonyOS()) return
    const standBeside = () => askStatusBar((bar) => bar.setOverlaysWebView({ overlay: false }))
    void standBeside()
    // Some systems ignore the first request while the app is starting.
    const again = setTimeout(standBeside, 500)
    const stopMeasuring = getNativePlatform() === 'android' ? followInsets() : () => {}
    paintStatusBar()
    const theme = new MutationObserver(paintStatusBar)
    theme.observe(document.documentElement, { attributeFilter: ['class'] })
    return () => {
      clearTimeout(again)
      stopMeasuring()
      theme.disconnect()
    }
  }, [])
}

function paintStatusBar(): void {
  const isDark = document.documentElement.classList.contains('dark')
  void askStatusBar((bar) => bar.setStyle({ style: isDark ? 'DARK' : 'LIGHT' }))
  void askStatusBar((bar) => bar.setBackgroundColor({ color: isDark ? '#0d1117' : '#ffffff' }))
}

function followInsets(): () => void {
  function write(): void {
    const { style } = document.documentElement
    style.setProperty('--android-status-bar-height', `${measureTopInset() || usualHeight}px`)
    style.setProperty('--android-nav-bar-height', `${navigationBarHeight}px`)
  }
  write()
  window.visualViewport?.addEventListener('resize', write)
  window.addEventListener('orientationchange', write)
  return () => {
    window.visualViewport?.removeEventListener('resize', write)
    window.removeEventListener('orientationchange', write)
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
