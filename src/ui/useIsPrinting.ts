import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'

/** true while the browser prints the page. Lists that otherwise render only what is visible then render everything. */
export function useIsPrinting(): boolean {
  const [isPrinting, setPrinting] = useState(false)
  useEffect(() => {
    const update = ({ type }: Event) => flushSync(() => setPrinting(type === 'beforeprint'))
    window.addEventListener('beforeprint', update)
    window.addEventListener('afterprint', update)
    return () => {
      window.removeEventListener('beforeprint', update)
      window.removeEventListener('afterprint', update)
    }
  }, [])
  return isPrinting
}
