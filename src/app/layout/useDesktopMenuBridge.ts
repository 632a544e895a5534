/*
 * Translates commands of the desktop shell into the application's own events, so menu, dock and
 * page share the same handlers. Only the sidebar is changed directly. Files opened through the
 * shell are delivered from here, too.
 */
import { useEffect } from 'react'
import { announce } from '@/lib/events'
import { onDesktopEvent, onDesktopFormatMenu } from '@/platform/desktopBridge'
import { useAppActions, useAppSnapshot } from '@/shell/store'
import { deliverOpenedFiles } from './openedFiles'

/** Runs commands from the desktop shell's menus and dock. */
export function useDesktopMenuBridge(hasDrawer: boolean): void {
  const { toggleSidebar, setMobileSidebar } = useAppActions()
  // Read when the command arrives, so toggling the drawer uses its current state without
  // subscribing again at each change.
  const getState = useAppSnapshot()
  useEffect(() => {
    const newNote = () => announce('sorna:new-note')
    const search = () => announce('sorna:open-command-palette')
    // Each entry is a function that ends its subscription. The cleanup calls them all, or commands
    // would run twice after `hasDrawer` changes.
    const unsubscribers = [
      onDesktopEvent('menu:new-note', newNote),
      onDesktopEvent('dock:new-note', newNote),
      onDesktopEvent('menu:search', search),
      onDesktopEvent('dock:search', search),
      onDesktopEvent('menu:open-settings', () => announce('sorna:open-settings')),
      onDesktopEvent('menu:open-shortcuts', () => announce('sorna:open-shortcut-help')),
      onDesktopEvent('menu:toggle-sidebar', () =>
        hasDrawer ? setMobileSidebar(!getState().mobileSidebarOpen) : toggleSidebar(),
      ),
      onDesktopEvent('menu:focus-note-list', () => announce('sorna:focus-note-list')),
      onDesktopFormatMenu((format) => announce('sorna:format', format)),
      deliverOpenedFiles(),
    ]
    return () => {
      for (const stop of unsubscribers) stop()
    }
  }, [hasDrawer, toggleSidebar, setMobileSidebar, getState])
}
