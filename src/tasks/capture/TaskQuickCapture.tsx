import { useEffect, useRef, useState } from 'react'
import { getAuthToken } from '@/api/session'
import { t } from '@/i18n'
import { on } from '@/lib/events'
import { toast } from '@/shell/feedback'
import { matchesFixedKey } from '@/shell/shortcuts'
import type { CaptureSource } from '@/shell/taskCapture'
import { lazyDialog } from '@/ui/lazyComponent'
import { mayWriteInSpace } from '@/workspace/workspaces'
import { emptySource, readSelection } from './selectedText'

const TaskCaptureDialog = lazyDialog(async () => (await import('./TaskCaptureDialog')).TaskCaptureDialog)

/**
 * Opens the capture dialog with Ctrl/Cmd+Shift+A from any page, filled with the text that was selected last and a
 * reference to its source.
 */
export function TaskQuickCapture() {
  const [source, setSource] = useState<CaptureSource | null>(null)
  /** The text was selected earlier but no longer is. */
  const [isEarlierSelection, setEarlierSelection] = useState(false)
  const lastSelection = useRef(emptySource)

  useEffect(() => {
    const rememberSelection = ({ target }: Event) => {
      lastSelection.current = readSelection(target) ?? lastSelection.current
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
      const definedFields = Object.fromEntries(Object.entries(detail).filter(([, value]) => value !== undefined))
      const { text } = lastSelection.current
      setEarlierSelection(
        !('text' in definedFields) && text !== '' && readSelection(document.activeElement)?.text !== text,
      )
      setSource({ ...lastSelection.current, ...definedFields })
    }
    const openByKey = (event: KeyboardEvent) => {
      if (!matchesFixedKey('taskCapture', event) || event.repeat || !getAuthToken()) return
      event.preventDefault()
      open()
    }
    const eventNames = ['selectionchange', 'select', 'mouseup', 'keyup']
    const controller = new AbortController()
    const { signal } = controller
    for (const eventName of eventNames)
      document.addEventListener(eventName, rememberSelection, { capture: true, signal })
    const unsubscribers = [on('sorna:open-task-capture', open), on('sorna:workspace-changed', forgetSelection)]
    window.addEventListener('keydown', openByKey, { signal })
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe()
      controller.abort()
    }
  }, [])
  return (
    source && (
      <TaskCaptureDialog source={source} isEarlierSelection={isEarlierSelection} onClose={() => setSource(null)} />
    )
  )
}
