/*
 * Draws Markdown blocks with React inside elements that CodeMirror creates. The component installs
 * the live preview extension, which registers its block elements in the portals store; a change of
 * the store renders the component again, and a portal fills each element. Definitions are
 * collected from the whole text, since a block may refer to some that are elsewhere.
 */
import { EditorView } from '@codemirror/view'
import { memo, useCallback, useEffect, useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useObservableValue } from '@/lib/observableValue'
import { MarkdownPreview } from '../preview/MarkdownPreview'
import { findMarkdownTasks } from '../preview/tasks'
import { setLivePreview } from '../source/createView'
import { createBlockPortals } from './blockPortals'
import { livePreview } from './livePreviewExtension'
import { collectReferences, definitionsFor, findAnchor } from './references'
import './live.css'

interface BlockProps {
  view: EditorView
  element: HTMLElement
  markdown: string
  definitions: string
  editable: boolean
}

/**
 * Milliseconds without an edit before the whole text is searched for definitions again.
 */
const referencesDelay = 200

/** Renders blocks within the source editor while it is mounted. */
export function LivePreview({ view, editable }: { view: EditorView; editable: boolean }) {
  const [portals] = useState(createBlockPortals)
  const [references, setReferences] = useState(() => collectReferences(view.state.doc.toString()))
  const renderedBlocks = useObservableValue(portals)

  useLayoutEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const updateReferences = EditorView.updateListener.of(({ docChanged, state }) => {
      if (!docChanged) return
      clearTimeout(timer)
      timer = setTimeout(() => setReferences(collectReferences(state.doc.toString())), referencesDelay)
    })
    setLivePreview(view, [livePreview(portals), updateReferences])
    // Clearing the timer prevents a state update after unmounting, and the empty list takes the
    // extension out of the editor.
    return () => {
      clearTimeout(timer)
      setLivePreview(view, [])
    }
  }, [view, portals])
  // The id stays with an element when its markdown changes, so React updates the block there
  // instead of mounting it anew.
  return renderedBlocks.map(({ id, element, markdown }) =>
    createPortal(
      <Block
        view={view}
        element={element}
        markdown={markdown}
        definitions={definitionsFor(markdown, references)}
        editable={editable}
      />,
      element,
      String(id),
    ),
  )
}

/**
 * The definitions are one string, which memo compares by value, so they don't cause a new
 * rendering while they read the same.
 */
const Block = memo(function Block({ view, element, markdown, definitions, editable }: BlockProps) {
  // The height was only an estimate until now.
  useEffect(() => {
    element.style.minHeight = ''
  }, [element])

  const toggleTask = (index: number, checked: boolean) => {
    const task = findMarkdownTasks(markdown)[index]
    if (!task || view.state.readOnly) return
    // Read at the moment of the click, since edits above may have moved the block. With a block at
    // 100 and a `checkPos` of 3, the character at 103 is replaced and the length stays the same.
    const from = view.posAtDOM(element) + task.checkPos
    view.dispatch({ changes: { from, to: from + 1, insert: checked ? 'x' : ' ' }, userEvent: 'input' })
  }

  const scrollToAnchor = useCallback(
    (id: string) => {
      const position = findAnchor(view.state.doc.toString(), id)
      if (position !== undefined) view.dispatch({ effects: EditorView.scrollIntoView(position, { y: 'center' }) })
    },
    [view],
  )
  return (
    <>
      <MarkdownPreview
        compact
        markdown={markdown}
        definitions={definitions}
        onAnchor={scrollToAnchor}
        onTaskCheckboxChange={editable ? toggleTask : undefined}
        className="cm-live-preview-render"
      />
      {/* Without text here, Chrome would misplace text that is composed below code with a blank line at its end. */}
      {editable && <span className="sr-only">{'\u200b'}</span>}
    </>
  )
})
