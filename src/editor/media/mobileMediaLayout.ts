import { isNativeApp } from '@/platform/nativeApp'
import { phoneQuery } from '@/ui/useIsPhone'

export const mobileMediaQuery = `${phoneQuery}, (pointer: coarse)`

/** Where pictures and videos have sheets in place of small buttons. */
export const isMobileMediaLayout = (): boolean => isNativeApp() || !!window.matchMedia?.(mobileMediaQuery).matches
