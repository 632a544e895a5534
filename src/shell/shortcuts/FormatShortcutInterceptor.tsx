/*
 * Listens for keys on the window while mounted and turns those of the customizable format commands
 * into events for the editors. Each key press is tested twice: first against the current
 * shortcuts, then against the defaults. A match with a current shortcut announces its action; a
 * match with a default alone is swallowed. The component renders nothing.
 */
import { useEffect } from 'react'
import { announce, type SornaEvents } from '@/lib/events'
import { isComposing } from '@/lib/isComposing'
import { getDefaultShortcutBindings, isShortcutAllowedHere, matchesShortcut } from './bindings'
import { detectShortcutPlatform, detectShortcutSurface, matchesKeyCombo } from './keyboard'
import { shortcutCommands } from './registry'

/** The detail of 'sorna:format', which the editors apply. */
export type FormatAction = SornaEvents['sorna:format']

/**
 * The keys must equal command ids of the registry. A command without an entry here isn't
 * intercepted.
 */
const formatActions: Record<string, FormatAction> = {
  'heading-1': { node: 'heading', level: 1 },
  'heading-2': { node: 'heading', level: 2 },
  'heading-3': { node: 'heading', level: 3 },
  'heading-4': { node: 'heading', level: 4 },
  'heading-5': { node: 'heading', level: 5 },
  'heading-6': { node: 'heading', level: 6 },
  paragraph: { node: 'paragraph' },
  bold: { mark: 'bold' },
  italic: { mark: 'italic' },
  underline: { mark: 'underline' },
  strikethrough: { mark: 'strike' },
  'inline-code': { mark: 'code' },
}

const formatCommands = shortcutCommands
  .filter((command) => command.customizable && formatActions[command.id])
  .map(({ id }) => id)

/** Converts format shortcuts in an editor into 'sorna:format' events, before the editor handles the keys. */
export function FormatShortcutInterceptor() {
  useEffect(() => {
    const platform = detectShortcutPlatform()
    const surface = detectShortcutSurface()
    if (surface === 'android') return
    const intercept = (event: KeyboardEvent) => {
      if (isComposing(event) || event.defaultPrevented) return
      // Outside an editor, commands with the scope 'editor' drop out here, so their keys reach
      // other listeners unchanged.
      const allowedIds = formatCommands.filter((id) => isShortcutAllowedHere(id, event.target))
      // Without a match the lookup uses '', which has no entry, so `action` is undefined.
      const action = formatActions[allowedIds.find((id) => matchesShortcut(id, event, platform, surface)) ?? '']
      if (action) {
        consumeEvent(event)
        announce('sorna:format', action)
        return
      }
      // The user has changed the shortcut: the editor must not handle the default one.
      const isReplacedDefault = allowedIds.some((id) =>
        getDefaultShortcutBindings(id, platform, surface).some((chord) => matchesKeyCombo(chord, event, platform)),
      )
      // Reached only if no current shortcut matched. If bold moves from Mod+B to another chord,
      // Mod+B ends here and does nothing.
      if (isReplacedDefault) consumeEvent(event)
    }
    // The capture phase on the window comes before listeners on elements inside the page. The
    // removal must also pass `true`, or the listener would stay.
    window.addEventListener('keydown', intercept, true)
    return () => window.removeEventListener('keydown', intercept, true)
  }, [])
  return null
}

function consumeEvent(event: KeyboardEvent): void {
  event.preventDefault()
  // Also stops later listeners on the window itself, which `stopPropagation` would not.
  event.stopImmediatePropagation()
}
