import { useMediaQuery } from './useMediaQuery'

/** Where `max-md` holds, too; stylesheets write the same. */
export const phoneQuery = '(max-width: 767.98px)'

/** The phone's layout: one column, and a drawer for the rest. */
export const useIsPhone = () => useMediaQuery(phoneQuery)
