import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Spinner } from '@/ui/Spinner'
import '@/editor/texts'

const gap = 40
let last: Promise<void> = Promise.resolve()

/** Resolves when the next diagram may be rendered. The pauses keep pages with hundreds of diagrams responsive. */
export function scheduleDiagram(): Promise<void> {
  const turn = last
  last = turn.then(() => new Promise((resolve) => setTimeout(resolve, gap)))
  return turn
}

export function ScheduledDiagram({ children }: { children: ReactNode }) {
  const { t } = useTranslation()
  const [isDrawn, setDrawn] = useState(false)
  useEffect(() => {
    let isCurrent = true
    void scheduleDiagram().then(() => isCurrent && setDrawn(true))
    return () => {
      isCurrent = false
    }
  }, [])

  if (isDrawn) return children
  return (
    <div className="mermaid-view-loading">
      <Spinner /> {t('diagram.rendering')}
    </div>
  )
}
