import { useEffect } from 'react'
import { useAppActions, useAppValue } from '@/shell/store'
import { useMediaQuery } from '@/ui/useMediaQuery'

/** Uses the height of the device: a keyboard shrinks a tablet's window, too. */
const turnedPhone = '(pointer: coarse) and (min-width: 768px) and (max-device-height: 500px)'

/** In landscape, a phone is wide enough for columns, but the editor would be too small: shows it in full screen. */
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
