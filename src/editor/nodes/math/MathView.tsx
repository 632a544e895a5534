/*
 * Typesets LaTeX in an effect and shows a placeholder for blank source, the raw source while the
 * typesetter is awaited, an error, or the finished HTML. The checks run in that order, so an old
 * error or result in the state can't cover a blank or awaited formula.
 */
import clsx from 'clsx'
import { TriangleAlert } from 'lucide-react'
import { type MouseEventHandler, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type RenderedLatex, renderLatexOnPage } from '@/content/typesetter'
import '@/editor/texts'

interface MathViewProps {
  source: string
  display?: boolean
  selected?: boolean
  onClick?: MouseEventHandler
}

/**
 * One shared object, so setting it twice in a row doesn't change the state.
 */
const emptyResult: RenderedLatex = { html: '', error: '' }

/** A rendered formula. Used by both editors and the preview. */
export function MathView({ source, display = false, selected, onClick }: MathViewProps) {
  const { t } = useTranslation()
  const [rendered, setRendered] = useState(emptyResult)
  const [isPending, setPending] = useState(false)
  const Box = display ? 'div' : 'span'

  // The cleanup marks the run as outdated, so a slow result for an earlier source can't replace a
  // newer one. The previous formula stays visible until the new result arrives.
  useEffect(() => {
    let isCurrent = true
    const show = (result: RenderedLatex) => {
      if (!isCurrent) return
      setRendered(result)
      setPending(false)
    }
    if (!source.trim()) show(emptyResult)
    else void renderLatexOnPage(source, { displayMode: display }, () => isCurrent && setPending(true)).then(show)
    return () => {
      isCurrent = false
    }
  }, [source, display])

  // Keeps the caret out of the generated markup, which isn't editable text.
  const shared = { contentEditable: false, onClick } as const
  // Tests the source, not the state: the effect runs only after this render, when `rendered` may
  // still hold the previous formula.
  if (!source.trim()) {
    return (
      <Box {...shared} className={clsx('math-view-placeholder', display ? 'block' : 'inline')}>
        {t(display ? 'math.blockPlaceholder' : 'math.inlinePlaceholder')}
      </Box>
    )
  }
  if (isPending) {
    return (
      <Box {...shared} className="math-view-awaited" data-latex={source.trim()}>
        <code>{source}</code> <small>{t('math.notLoadedYet')}</small>
      </Box>
    )
  }
  if (rendered.error) {
    return (
      <span {...shared} className="math-view-error">
        <span>
          <TriangleAlert /> {t('math.error')}
        </span>
        <code>{source}</code>
        <span>{rendered.error}</span>
      </span>
    )
  }
  return (
    <Box
      {...shared}
      className={clsx(display ? 'math-view-block' : 'math-view-inline', selected && 'math-selected')}
      // Copied with the formula, whose rendered text alone would lose fractions and exponents.
      data-latex={source.trim()}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: the typesetter escapes its source
      dangerouslySetInnerHTML={{ __html: rendered.html }}
    />
  )
}
