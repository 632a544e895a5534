import { useEffect, useState } from 'react'
import { on } from '@/lib/events'
import { useShortcutKeys } from '@/shell/shortcuts'
import { SettingsModal } from './SettingsModal'

/** Always there, also while the rail is hidden: its button, the palette and the desktop shell's menu open the settings. */
export function SettingsHost() {
  const [isOpen, setOpen] = useState(false)
  useEffect(() => on('sorna:open-settings', () => setOpen(true)), [])
  useShortcutKeys('open-settings', () => setOpen(true))
  return <SettingsModal open={isOpen} onClose={() => setOpen(false)} />
}
