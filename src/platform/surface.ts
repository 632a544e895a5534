import { getDesktopBridge } from './desktopBridge'
import { getNativePlatform, isNativeApp } from './nativeApp'

type PlatformSurface = 'native-mobile' | 'desktop' | 'web'

/** In what the page runs: the phone app, the desktop shell, or a browser. */
export function detectPlatformSurface(): PlatformSurface {
  if (isNativeApp() || (getNativePlatform() ?? 'web') !== 'web') return 'native-mobile'
  return getDesktopBridge()?.isDesktop ? 'desktop' : 'web'
}
