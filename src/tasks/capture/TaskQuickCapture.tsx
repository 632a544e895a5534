/*
 * Remembers the last selected text of the page and opens the capture dialog with it, by key or by
 * the event 'sorna:open-task-capture'. The selection is kept in a ref, since it changes often and
 * matters only on opening. A non-null `source` is what shows the dialog; closing it or changing
 * the space sets it back to null.
 */
import { useEffect, useRef, useState } from 'react'
import { getAuthToken } from '@/api/session'
import { t } from '@/i18n'
import { on } from '@/lib/events'
import { toast } from '@/shell/feedback'
import { matchesFixedKey } from '@/shell/shortcuts'
import type { CaptureSource } from '@/shell/taskCapture'
import { lazyDialog } from '@/ui/lazyComponent'
import { mayWriteInSpace } from '@/workspace/workspaces'
import { createSelectionReader, emptySource, readSelection, selectionEvents } from './selectedText'

const TaskCaptureDialog = lazyDialog(async () => (await import('./TaskCaptureDialog')).TaskCaptureDialog)

/** Opens the capture dialog by Ctrl/Cmd+Shift+A, filled with the last selected text and a link to its source. */
export function TaskQuickCapture() {
  const [source, setSource] = useState<CaptureSource | null>(null)
  /** Whether the text in `source` is no longer selected. */
  const [isDeselected, setDeselected] = useState(false)
  const lastSelection = useRef(emptySource)

  useEffect(() => {
    const readNewSelection = createSelectionReader()
    const remember = (event: Event) => {
      // An event that yields no new selection keeps the previous one.
      lastSelection.current = readNewSelection(event) ?? lastSelection.current
    }
    const forgetSelection = () => {
      lastSelection.current = emptySource
      // The typed text stays with the previous space.
      setSource(null)
    }
    const open = (detail: Partial<CaptureSource> = {}) => {
      if (!mayWriteInSpace()) {
        toast.info(t('common.onlyReader'))
        return
      }
      // Undefined fields are dropped, because in the spread below they would overwrite the
      // remembered ones.
      const fields = Object.fromEntries(Object.entries(detail).filter(([, value]) => value !== undefined))
      const { text } = lastSelection.current
      // True only if the remembered text is used and is no longer selected, for example after a
      // click elsewhere has cleared it. A caller's own text never counts as deselected.
      setDeselected(!('text' in fields) && text !== '' && readSelection()?.text !== text)
      setSource({ ...lastSelection.current, ...fields })
    }
    const openByKey = (event: KeyboardEvent) => {
      // Returns before preventDefault, so the browser keeps the key while nobody is signed in.
      if (!matchesFixedKey('taskCapture', event) || event.repeat || !getAuthToken()) return
      event.preventDefault()
      open()
    }
    const controller = new AbortController()
    const { signal } = controller
    // Listening in the capture phase also notices events whose bubbling an element of the page
    // stops.
    for (const eventName of selectionEvents) document.addEventListener(eventName, remember, { capture: true, signal })
    const unsubscribers = [on('sorna:open-task-capture', open), on('sorna:workspace-changed', forgetSelection)]
    window.addEventListener('keydown', openByKey, { signal })
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe()
      controller.abort()
    }
  }, [])
  return source && <TaskCaptureDialog source={source} isDeselected={isDeselected} onClose={() => setSource(null)} />
}
