import { useEffect } from 'react'
import { isComposing } from '@/lib/isComposing'

/** During IME composition, the editors ignore Ctrl+S: the browser would open its dialog for saving the page. */
export function usePreventPageSaving(): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (isComposing(event) && (event.ctrlKey || event.metaKey) && event.code === 'KeyS') event.preventDefault()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])
}
