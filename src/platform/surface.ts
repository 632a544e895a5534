/*
 * Sorts the running app into phone, desktop or web. The phone is checked first, so it wins over a
 * desktop bridge.
 */
import { getDesktopBridge } from './desktopBridge'
import { getNativePlatform, isNativeApp } from './nativeApp'

type PlatformSurface = 'native-mobile' | 'desktop' | 'web'

export function detectPlatformSurface(): PlatformSurface {
  if (isNativeApp() || (getNativePlatform() ?? 'web') !== 'web') return 'native-mobile'
  return getDesktopBridge()?.isDesktop ? 'desktop' : 'web'
}
