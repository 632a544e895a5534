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
  const [isOld, setOld] = useState(false)
  const remembered = useRef(emptySource)

  useEffect(() => {
    const remember = ({ target }: Event) => {
      remembered.current = readSelection(target) ?? remembered.current
    }
    const forget = () => {
      remembered.current = emptySource
      // The typed text stays with the previous space.
      setSource(null)
    }
    const open = (detail: Partial<CaptureSource> = {}) => {
      if (!mayWriteInSpace()) {
        toast.info(t('common.onlyReader'))
        return
      }
      const given = Object.fromEntries(Object.entries(detail).filter(([, value]) => value !== undefined))
      const { text } = remembered.current
      setOld(!('text' in given) && text !== '' && readSelection(document.activeElement)?.text !== text)
      setSource({ ...remembered.current, ...given })
    }
    const openByKey = (event: KeyboardEvent) => {
      if (!matchesFixedKey('taskCapture', event) || event.repeat || !getAuthToken()) return
      event.preventDefault()
      open()
    }
    const moments = ['selectionchange', 'select', 'mouseup', 'keyup']
    const listening = new AbortController()
    const { signal } = listening
    for (const moment of moments) document.addEventListener(moment, remember, { capture: true, signal })
    const stops = [on('sorna:open-task-capture', open), on('sorna:workspace-changed', forget)]
    window.addEventListener('keydown', openByKey, { signal })
    return () => {
      for (const stop of stops) stop()
      listening.abort()
    }
  }, [])
  return source && <TaskCaptureDialog source={source} isOld={isOld} onClose={() => setSource(null)} />
}
