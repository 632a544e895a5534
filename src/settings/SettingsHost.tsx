import { useEffect, useState } from 'react'
import { on } from '@/lib/events'
import { useShortcutKeys } from '@/shell/shortcuts'
import { SettingsModal } from './SettingsModal'

/** Opens the settings on `sorna:open-settings`. Always mounted, since the rail can be hidden. */
export function SettingsHost() {
  const [isOpen, setOpen] = useState(false)
  useEffect(() => on('sorna:open-settings', () => setOpen(true)), [])
  useShortcutKeys('open-settings', () => setOpen(true))
  return <SettingsModal open={isOpen} onClose={() => setOpen(false)} />
}
