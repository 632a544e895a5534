import { useMediaQuery } from '@/ui/useMediaQuery'

/** The phone's layout: one column, and a drawer for the rest. */
export function useIsPhone(): boolean {
  return useMediaQuery('(max-width: 767.98px)')
}
