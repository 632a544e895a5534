import { type RefObject, useEffect, useEffectEvent } from 'react'
import { t } from '@/i18n'
import { isComposing } from '@/lib/isComposing'
import { getShortcutKey } from '@/lib/shortcutKey'
import type { MindMapEditor } from './editor/createEditor'
import * as ops from './editor/operations'
import { getPrimaryId } from './editor/state'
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
  const getAction = useEffectEvent((event: KeyboardEvent) => handleMindMapKeyDown(event, keys))
  useEffect(() => {
    /** Pressing space briefly folds a node. Holding it is used for panning. */
    let pendingFold: (() => void) | undefined
    const onKeyDown = (event: KeyboardEvent) => {
      const action = getAction(event)
      if (event.key === ' ') pendingFold = event.repeat ? undefined : action
      else action?.()
    }
    const onKeyUp = ({ key }: KeyboardEvent) => {
      if (key !== ' ') return
      isSpaceHeld.current = false
      pendingFold?.()
      pendingFold = undefined
    }
    const cancelFold = () => {
      pendingFold = undefined
    }
    const onBlur = () => {
      cancelFold()
      isSpaceHeld.current = false
    }
    const controller = new AbortController()
    const { signal } = controller
    window.addEventListener('keydown', onKeyDown, { signal })
    window.addEventListener('keyup', onKeyUp, { signal })
    window.addEventListener('pointerdown', cancelFold, { capture: true, signal })
    window.addEventListener('blur', onBlur, { signal })
    return () => controller.abort()
  }, [isSpaceHeld])
}

/** Returns the action of a key, if it has one, and prevents the browser's action. */
function handleMindMapKeyDown(
  event: KeyboardEvent,
  { editor, area, isSpaceHeld, openSearch }: MindMapKeys,
): (() => void) | undefined {
  const { target, key } = event
  if (!editor || event.defaultPrevented || isComposing(event) || !(target instanceof Element)) return
  const isCommandPressed = event.ctrlKey || event.metaKey
  const commandLetter = isCommandPressed && !event.altKey ? getShortcutKey(event) : ''
  // Also works in the list, which has the focus after opening a map.
  if (commandLetter === 'f' && !target.closest('[role="dialog"]')) {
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
  const id = getPrimaryId(state)
  const isSingleSelection = state.selection.length === 1
  const run = (operation: Parameters<MindMapEditor['run']>[0]) => () => editor.run(operation)
  const action = ((): (() => void) | undefined => {
    if (commandLetter === 'z') return event.shiftKey ? editor.redo : editor.undo
    if (commandLetter === 'y') return editor.redo
    if (!id || state.editingId) return undefined
    if (key === ' ') return () => editor.runViewOperation(ops.toggleNodeCollapse(id))
    if (commandLetter === 'c') return isSingleSelection ? run(ops.copyNode(id)) : () => {}
    if (!editor.canWrite) return undefined
    if (commandLetter === 'x') return isSingleSelection ? run(ops.cutNode(id)) : () => {}
    if (commandLetter === 'v') return isSingleSelection ? run(ops.pasteNode) : () => {}
    // A held key would delete or add one node after another, because each time another one is selected.
    if (event.repeat && ['Delete', 'Backspace', 'Tab', 'Enter'].includes(key)) return () => {}
    if (key === 'Delete' || key === 'Backspace') return run(ops.deleteSelectedNodes)
    if (key === 'Tab') return run(ops.addChildNode(id, t('mindMap.newNode')))
    if (key === 'Enter') return run(ops.addSiblingNode(id, t('mindMap.newNode')))
    if (key === 'F2') return run(ops.startEditing(id))
    return undefined
  })()
  if (action) event.preventDefault()
  return action
}
