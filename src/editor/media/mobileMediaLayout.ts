import { isNativeApp } from '@/platform/nativeApp'

export const mobileMediaQuery = '(max-width: 767px), (pointer: coarse)'

/** Where pictures and videos have sheets in place of small buttons. */
export const isMobileMediaLayout = (): boolean => isNativeApp() || !!window.matchMedia?.(mobileMediaQuery).matches
