import { type RefObject, useEffect, useEffectEvent } from 'react'
import { t } from '@/i18n'
import { isComposing } from '@/lib/isComposing'
import type { MindMapEditor } from './editor/createEditor'
import * as act from './editor/operations'
import { primaryOf } from './editor/state'
import './texts'

interface MindMapKeys {
  editor: MindMapEditor | null
  /** The part of the page that contains the editor. */
  area: RefObject<HTMLElement | null>
  isSpaceHeld: RefObject<boolean>
  openSearch(): void
}

/** Shortcuts work while the editor or nothing has the focus, but not in the tree, fields, dialogs or menus. */
export function useMindMapKeys(keys: MindMapKeys): void {
  const { isSpaceHeld } = keys
  const workOf = useEffectEvent((event: KeyboardEvent) => handleMindMapKeyDown(event, keys))
  useEffect(() => {
    /** Pressing space briefly folds a node. Holding it is used for panning. */
    let fold: (() => void) | undefined
    const down = (event: KeyboardEvent) => {
      const work = workOf(event)
      if (event.key === ' ') fold = event.repeat ? undefined : work
      else work?.()
    }
    const up = ({ key }: KeyboardEvent) => {
      if (key !== ' ') return
      isSpaceHeld.current = false
      fold?.()
      fold = undefined
    }
    const forget = () => {
      fold = undefined
    }
    const leave = () => {
      forget()
      isSpaceHeld.current = false
    }
    const listening = new AbortController()
    const { signal } = listening
    window.addEventListener('keydown', down, { signal })
    window.addEventListener('keyup', up, { signal })
    window.addEventListener('pointerdown', forget, { capture: true, signal })
    window.addEventListener('blur', leave, { signal })
    return () => listening.abort()
  }, [isSpaceHeld])
}

/** Returns the action of a key, if it has one, and prevents the browser's action. */
function handleMindMapKeyDown(
  event: KeyboardEvent,
  { editor, area, isSpaceHeld, openSearch }: MindMapKeys,
): (() => void) | undefined {
  const { target, key } = event
  if (!editor || event.defaultPrevented || isComposing(event) || !(target instanceof Element)) return
  const hasCommand = event.ctrlKey || event.metaKey
  const letter = hasCommand && !event.altKey ? key.toLowerCase() : ''
  // Also works in the list, which has the focus after opening a map.
  if (letter === 'f' && !target.closest('[role="dialog"]')) {
    event.preventDefault()
    return openSearch
  }
  if (target !== document.body && !area.current?.contains(target)) return
  if (target.closest('input, textarea, [contenteditable="true"]')) return
  // These keys press the focused button.
  const isOnButton = target.closest('button, a') !== null && (key === 'Enter' || key === ' ')
  if (isOnButton) return
  if (key === ' ') isSpaceHeld.current = true
  const state = editor.getState()
  const id = primaryOf(state)
  const isAlone = state.selection.length === 1
  const run = (operation: Parameters<MindMapEditor['run']>[0]) => () => editor.run(operation)
  const work = ((): (() => void) | undefined => {
    if (letter === 'z') return event.shiftKey ? editor.redo : editor.undo
    if (letter === 'y') return editor.redo
    if (!id || state.editingId) return undefined
    if (key === ' ') return () => editor.look(act.toggleNodeCollapse(id))
    if (letter === 'c') return isAlone ? run(act.copyNode(id)) : () => {}
    if (!editor.canWrite) return undefined
    if (letter === 'x') return isAlone ? run(act.cutNode(id)) : () => {}
    if (letter === 'v') return isAlone ? run(act.pasteNode) : () => {}
    // A held key would delete or add one node after another, because each time another one is selected.
    if (event.repeat && ['Delete', 'Backspace', 'Tab', 'Enter'].includes(key)) return () => {}
    if (key === 'Delete' || key === 'Backspace') return run(act.deleteSelectedNodes)
    if (key === 'Tab') return run(act.addChildNode(id, t('mindMap.newNode')))
    if (key === 'Enter') return run(act.addSiblingNode(id, t('mindMap.newNode')))
    if (key === 'F2') return run(act.startEditing(id))
    return undefined
  })()
  if (work) event.preventDefault()
  return work
}
