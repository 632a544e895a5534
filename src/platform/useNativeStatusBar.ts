import { useEffect } from 'react'
import { askStatusBar, getNativePlatform, isHarmonyOS, isNativeApp } from './nativeApp'

/** Where the phone can't say how high its status bar is. */
const usualHeight = 28
const navigationBarHeight = 24

/** In the phone app: the system's bars keep off the page, and wear its theme. */
export function useNativeStatusBar(): void {
  useEffect(() => {
    if (!isNativeApp() || isHarmonyOS()) return
    const standBeside = () => askStatusBar((bar) => bar.setOverlaysWebView({ overlay: false }))
    void standBeside()
    // Some systems forget the first request while the app is still opening.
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
