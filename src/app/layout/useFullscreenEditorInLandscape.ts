import { useEffect } from 'react'
import { useAppActions, useAppValue } from '@/shell/store'
import { useMediaQuery } from '@/ui/useMediaQuery'

/** Uses the height of the device: a keyboard shrinks a tablet's window, too. */
const landscapePhone = '(pointer: coarse) and (min-width: 768px) and (max-device-height: 500px)'

/** In landscape, a phone is wide enough for columns, but the editor would be too small: shows it in full screen. */
export function useFullscreenEditorInLandscape(): void {
  const { setEditorFullscreen } = useAppActions()
  const isLandscapePhone = useMediaQuery(landscapePhone)
  const openNoteId = useAppValue(({ mobileView, activeNote }) => (mobileView === 'editor' ? activeNote?.id : undefined))
  useEffect(() => {
    if (!isLandscapePhone || !openNoteId) return
    setEditorFullscreen(true)
    return () => setEditorFullscreen(false)
  }, [isLandscapePhone, openNoteId, setEditorFullscreen])
}
