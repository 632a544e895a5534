import { useMediaQuery } from './useMediaQuery'

/** Same breakpoint as `max-md` and the stylesheets. */
export const phoneQuery = '(max-width: 767.98px)'

/** Whether the phone layout is used: one column and a drawer. */
export const useIsPhone = () => useMediaQuery(phoneQuery)
