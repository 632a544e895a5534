/*
 * Opens the command palette and the shortcut help. The shortcuts only announce an event and the
 * listeners here set the state, so other code can open the same dialogs by announcing it. One
 * state holds both, so opening one dialog replaces the other.
 */
import { useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { announce, on } from '@/lib/events'
import { useShortcutKeys } from '@/shell/shortcuts'
import { lazyDialog } from '@/ui/lazyComponent'

export const CommandPalette = lazyDialog(async () => (await import('../palette/CommandPalette')).CommandPalette)
const ShortcutHelpDialog = lazyDialog(async () => (await import('../ShortcutHelpDialog')).ShortcutHelpDialog)

export function ShortcutDialogs() {
  const [open, setOpen] = useState<'palette' | 'help' | null>(null)
  useShortcutKeys('command-palette', () => announce('sorna:open-command-palette'))
  useShortcutKeys('shortcut-help', () => announce('sorna:open-shortcut-help'))
  // Layout effects run before the browser paints, so the listeners are ready once the app is
  // visible.
  useLayoutEffect(() => {
    /** Renders synchronously, so that letters typed right after the shortcut go into the palette. */
    const show = (dialog: 'palette' | 'help') => flushSync(() => setOpen(dialog))
    const stops = [
      on('sorna:open-command-palette', () => show('palette')),
      on('sorna:open-shortcut-help', () => show('help')),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])

  const close = () => setOpen(null)
  if (open === 'palette') return <CommandPalette onClose={close} />
  return open === 'help' && <ShortcutHelpDialog onClose={close} />
}
