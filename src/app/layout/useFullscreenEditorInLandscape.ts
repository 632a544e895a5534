import { useEffect } from 'react'
import { useAppActions, useAppValue } from '@/shell/store'
import { useMediaQuery } from '@/ui/useMediaQuery'

/** The height of the device, since a keyboard makes a tablet's window no phone. */
const turnedPhone = '(pointer: coarse) and (min-width: 768px) and (max-device-height: 500px)'

/** A phone held across is wide enough for columns, but the note would get the smallest: it has the screen to itself. */
export function useFullscreenEditorInLandscape(): void {
  const { setEditorFullscreen } = useAppActions()
  const isTurned = useMediaQuery(turnedPhone)
  const openNoteId = useAppValue(({ mobileView, activeNote }) => (mobileView === 'editor' ? activeNote?.id : undefined))
  useEffect(() => {
    if (!isTurned || !openNoteId) return
    setEditorFullscreen(true)
    return () => setEditorFullscreen(false)
  }, [isTurned, openNoteId, setEditorFullscreen])
}
