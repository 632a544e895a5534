/*
 * Shows a LaTeX formula as an editor node that is either typeset, deferred behind a light
 * placeholder, or edited in place. The inline and the block view share one component and differ
 * only in `displayMode`, which picks the element, the save key and the texts. While `draft` is
 * null the node shows the formula or its placeholder; otherwise it shows a text box with a live
 * preview. Double-clicks on the formula and on its placeholder end up in the same click handler,
 * which opens that box.
 */
import clsx from 'clsx'
import { type MouseEvent, useEffect, useEffectEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { useHeavyNodeRendering } from '@/content/runtime/useHeavyNodeRendering'
import { type NodeViewProps, selectNode } from '../componentNodeView'
import { useEditInPlace } from '../useEditInPlace'
import { MathView } from './MathView'
import '@/editor/texts'

export function MathInlineView(props: NodeViewProps) {
  return <MathNodeView {...props} displayMode={false} />
}

export function MathBlockView(props: NodeViewProps) {
  return <MathNodeView {...props} displayMode />
}

/** Removes the `$` or `$$` around a pasted formula. */
const stripDelimiters = (text: string) => /^\s*(\$\$?)([^$]+)\1\s*$/.exec(text)?.[2]?.trim() ?? text.trim()

function MathNodeView({ displayMode, ...view }: NodeViewProps & { displayMode: boolean }) {
  const { t } = useTranslation()
  const { node, selected } = view
  const latex = String(node.attrs.latex ?? '')
  // The text box starts with the stored LaTeX. A draft of nothing but spaces gives null instead of
  // attributes, so such a text is never turned into a `latex` value here.
  const { draft, setDraft, startEditing, boxProps } = useEditInPlace(
    view,
    () => latex,
    (text) => (text.trim() ? { latex: stripDelimiters(text) } : null),
  )
  // Compared with null because an empty string is also a draft: the box must stay open when the
  // user has deleted all its text.
  const isEditing = draft !== null

  // Opens the editor of a new, empty formula at once.
  const openNewFormula = useEffectEvent(startEditing)
  const isBlank = latex === ''
  // Runs when the node becomes selected or blank, not whenever `startEditing` changes.
  useEffect(() => {
    if (selected && isBlank) openNewFormula()
  }, [selected, isBlank])

  const rendering = useHeavyNodeRendering({
    forceMount: selected || isEditing,
    rootMargin: '1000px 0px',
    manualInLightweight: true,
  })
  const Box = displayMode ? 'div' : 'span'

  // The preview strips delimiters just as saving does: `$$x^2$$` is shown as `x^2`, while `$a$ +
  // $b$` has no single enclosing pair and is only trimmed.
  if (isEditing) {
    return (
      <Box className="math-node-editing" {...boxProps(displayMode ? 'modifier' : 'enter')}>
        <textarea
          data-first-field
          value={draft}
          rows={displayMode ? Math.max(2, draft.split('\n').length) : 1}
          spellCheck={false}
          placeholder={t(displayMode ? 'math.blockInput' : 'math.inlineInput')}
          aria-label={t(displayMode ? 'math.blockInput' : 'math.inlineInput')}
          onChange={(event) => setDraft(event.target.value)}
        />
        <MathView source={stripDelimiters(draft)} display={displayMode} />
      </Box>
    )
  }

  // `detail` counts the clicks, so the first click of a double-click selects the node and the
  // second opens the text box.
  const onClick = (event: MouseEvent) => {
    if (event.detail >= 2) {
      event.preventDefault()
      event.stopPropagation()
      rendering.requestRender()
      startEditing()
    } else selectNode(view)
  }

  const isMounted = rendering.shouldRenderHeavyContent
  return (
    <Box
      ref={rendering.observeRef}
      data-heavy-node-state={isMounted ? 'mounted' : 'deferred'}
      style={
        displayMode && rendering.lazyEnabled
          ? { contentVisibility: 'auto', containIntrinsicSize: 'auto 96px' }
          : undefined
      }
      className={clsx('math-node', displayMode ? 'math-node-block' : 'math-node-inline', selected && 'math-selected')}
    >
      {isMounted ? (
        <MathView source={latex} display={displayMode} selected={selected} onClick={onClick} />
      ) : (
        <LazyMathPlaceholder
          latex={latex}
          displayMode={displayMode}
          requiresInteraction={rendering.requiresInteraction}
          onLoad={rendering.requestRender}
          onEdit={(event) => {
            // The inline placeholder passes single clicks, which load the formula and select the
            // node. The block one passes double-clicks, whose `detail` of 2 starts editing.
            rendering.requestRender()
            onClick(event)
          }}
        />
      )}
    </Box>
  )
}

interface LazyMathPlaceholderProps {
  latex: string
  displayMode: boolean
  requiresInteraction: boolean
  onLoad(): void
  onEdit(event: MouseEvent): void
}

function LazyMathPlaceholder({ latex, displayMode, requiresInteraction, onLoad, onEdit }: LazyMathPlaceholderProps) {
  const { t } = useTranslation()
  // A formula of only spaces gets a translated label, as there would be nothing to see or click.
  const label = latex.trim() || t(displayMode ? 'math.blockLabel' : 'math.inlineLabel')
  const hint = t('math.deferredNear')
  if (!displayMode) {
    return (
      // biome-ignore lint/a11y/useKeyWithClickEvents: a shortcut for the pointer; the keyboard selects the node
      <code data-math-placeholder="inline" title={requiresInteraction ? t('math.inlineHint') : hint} onClick={onEdit}>
        ${label}$
      </code>
    )
  }
  // Preventing the default of the button's mousedown leaves the focus and the selection where they
  // are.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a shortcut for the pointer; the button does the same
    <div data-math-placeholder="block" onDoubleClick={onEdit}>
      <code>{label}</code>
      <span>{requiresInteraction ? t('math.deferredManual') : hint}</span>
      <button type="button" onMouseDown={(event) => event.preventDefault()} onClick={onLoad}>
        {t('math.renderNow')}
      </button>
    </div>
  )
}
