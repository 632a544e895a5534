/*
 * Spreads the rendering of diagrams over time with one queue shared by the whole module. A diagram
 * takes its turn once, when it is mounted, and shows a spinner until then.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Spinner } from '@/ui/Spinner'
import '@/editor/texts'

const pause = 40
let queue: Promise<void> = Promise.resolve()

/** Resolves when the next diagram may be rendered. The pauses keep pages with hundreds of diagrams responsive. */
export function waitToRenderDiagram(): Promise<void> {
  // The caller waits for the old end of the queue and the pause is added behind it, so three calls
  // at once resolve after about 0, 40 and 80 milliseconds.
  const previous = queue
  queue = previous.then(() => new Promise((resolve) => setTimeout(resolve, pause)))
  return previous
}

export function ScheduledDiagram({ children }: { children: ReactNode }) {
  const { t } = useTranslation()
  const [isReady, setReady] = useState(false)
  useEffect(() => {
    // Prevents a state change after unmounting; the turn in the queue is still used up.
    let isCurrent = true
    void waitToRenderDiagram().then(() => isCurrent && setReady(true))
    return () => {
      isCurrent = false
    }
  }, [])

  if (isReady) return children
  return (
    <div className="mermaid-view-loading">
      <Spinner /> {t('diagram.rendering')}
    </div>
  )
}
