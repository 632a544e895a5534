/*
 * Mounts the palette only while it is open, so its text and selection start afresh each time. The
 * shortcut doesn't open it directly but announces an event, and other code that announces the same
 * event gets the same result.
 */
import { useEffect, useState } from 'react'
import { announce, on } from '@/lib/events'
import { useShortcutKeys } from '@/shell/shortcuts'
import { onFirstUse } from '@/ui/onFirstUse'

/**
 * The palette's code is imported on demand, and nothing is drawn while it loads.
 */
export const CommandPalette = onFirstUse(async () => (await import('./CommandPalette')).CommandPalette, {
  Waiting: () => null,
})

/** Always there; the palette itself only while it is open. */
export function PaletteHost() {
  const [isOpen, setOpen] = useState(false)
  useShortcutKeys('command-palette', () => announce('sorna:open-command-palette'))
  // `on` returns the function that stops listening, which serves as the cleanup of the effect.
  useEffect(() => on('sorna:open-command-palette', () => setOpen(true)), [])
  return isOpen && <CommandPalette onClose={() => setOpen(false)} />
}
