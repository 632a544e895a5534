import { isNativeApp } from '@/platform/nativeApp'
import { phoneQuery } from '@/ui/useIsPhone'

export const mobileMediaQuery = `${phoneQuery}, (pointer: coarse)`

/** true on phones, where images and videos have sheets instead of small buttons. */
export const isMobileMediaLayout = (): boolean => isNativeApp() || !!window.matchMedia?.(mobileMediaQuery).matches
