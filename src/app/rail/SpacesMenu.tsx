/*
 * Shows a rail button that opens a list of actions concerning spaces, and defines two such
 * actions. The parent passes the actions in, and each carries its icon, its text keys and the
 * function to run. Phones get a dialog, wider screens a menu, and both share the button, the open
 * state, the choose handler and the layout of an entry. A choice closes the popup and the drawer
 * before the action starts.
 */
import { ArrowLeftRight, ChevronRight, Globe, type LucideIcon, Orbit, X } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '@/i18n'
import { announce } from '@/lib/events'
import { navigateToAppPath } from '@/shell/paths'
import { Dialog } from '@/ui/Dialog'
import { IconButton } from '@/ui/IconButton'
import { Menu, MenuItem } from '@/ui/Menu'
import { useIsPhone } from '@/ui/useIsPhone'
import { RailButton } from './RailButton'

export interface SpaceAction {
  icon: LucideIcon
  /**
   * Also the React key of the entry, so it must be unique within a menu.
   */
  title: TextKey
  description: TextKey
  run(): void
}

interface SpacesMenuProps {
  actions: readonly SpaceAction[]
  isLabelShown: boolean
  /**
   * Left out where there is no drawer to close.
   */
  closeDrawer?(): void
}

export const openNoteTransfer: SpaceAction = {
  icon: ArrowLeftRight,
  title: 'spacesMenu.transferAcrossSpaces',
  description: 'spacesMenu.transferHint',
  // Only announces the event; opening the transfer is up to whoever listens for it.
  run: () => announce('sorna:open-note-transfer'),
}

export const openPublicSpace: SpaceAction = {
  icon: Globe,
  title: 'spacesMenu.publicSpace',
  description: 'spacesMenu.publicHint',
  run: () => navigateToAppPath('/public'),
}

/** A popup beside the rail; on phones a sheet at the bottom. */
export function SpacesMenu({ actions, isLabelShown, closeDrawer }: SpacesMenuProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const isPhone = useIsPhone()
  // Must stay above the early return for phones, since hooks have to run in the same order on each
  // render.
  useCloseWhenMoved(isOpen, () => setOpen(false))

  const choose = (action: SpaceAction) => {
    setOpen(false)
    closeDrawer?.()
    // Waits a frame, so the popup and drawer have been told to close before the action opens
    // something else or navigates.
    requestAnimationFrame(() => action.run())
  }

  // On phones the click opens the dialog. Otherwise the button gets no handler here: it is the
  // menu's trigger, and Menu reports opening and closing through onOpenChange.
  const button = (
    <RailButton
      icon={Orbit}
      name={t('spacesMenu.label')}
      isLabelShown={isLabelShown}
      isCurrent={isOpen}
      aria-haspopup="menu"
      aria-expanded={isOpen}
      onClick={isPhone ? () => setOpen(true) : undefined}
    />
  )
  if (isPhone) {
    return (
      <>
        {button}
        <Dialog
          open={isOpen}
          onOpenChange={setOpen}
          icon={<Orbit />}
          title={t('spacesMenu.title')}
          description={t('spacesMenu.description')}
        >
          <div role="menu" aria-label={t('spacesMenu.title')} className="-mx-2 flex flex-col">
            {actions.map((action) => (
              <button
                key={action.title}
                type="button"
                role="menuitem"
                onClick={() => choose(action)}
                className="flex items-center gap-3 rounded-card px-2 py-2.5 text-left active:bg-hover"
              >
                <Entry {...action} />
              </button>
            ))}
          </div>
        </Dialog>
      </>
    )
  }
  return (
    <Menu open={isOpen} onOpenChange={setOpen} side="right" trigger={button} className="w-80 max-w-[calc(100vw-90px)]">
      <div className="flex items-start gap-2.5 py-1.5 pr-1 pl-2.5">
        <Orbit className="mt-0.5 size-[18px] text-tertiary" />
        <p className="min-w-0 flex-1">
          <b className="block font-semibold">{t('spacesMenu.title')}</b>
          <span className="block text-sm text-tertiary">{t('spacesMenu.description')}</span>
        </p>
        <IconButton label={t('common.close')} title="" onClick={() => setOpen(false)}>
          <X />
        </IconButton>
      </div>
      {actions.map((action) => (
        <MenuItem key={action.title} onSelect={() => choose(action)} className="h-auto! py-2!">
          <span className="flex items-center gap-3">
            <Entry {...action} />
          </span>
        </MenuItem>
      ))}
    </Menu>
  )
}

/**
 * Gets a whole action but draws only its icon and texts; the click belongs to the button or menu
 * item around it.
 */
function Entry({ icon: Icon, title, description }: SpaceAction): ReactNode {
  const { t } = useTranslation()
  return (
    <>
      <Icon aria-hidden className="size-[18px]! shrink-0 text-tertiary" />
      <span className="min-w-0 flex-1">
        <span className="block font-medium">{t(title)}</span>
        <span className="block whitespace-normal text-sm text-tertiary">{t(description)}</span>
      </span>
      <ChevronRight className="size-4! shrink-0 text-faint" />
    </>
  )
}

/** Closes the popup when the user scrolls or resizes the page, since its button has moved. */
function useCloseWhenMoved(isOpen: boolean, close: () => void): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: every `close` does the same
  useEffect(() => {
    if (!isOpen) return
    // One signal for all three listeners, so the cleanup also removes a scroll listener that
    // closeOnScroll added later.
    const controller = new AbortController()
    const { signal } = controller
    // Lists also scroll by themselves, for example when a note opens. A swipe beside the menu closes it anyway.
    const closeOnScroll = () => window.addEventListener('scroll', close, { signal, capture: true })
    // The scroll listener is added only after a wheel event, so scrolling without one doesn't
    // close the popup. Further wheel events add nothing, as the same function with the same
    // capture flag is registered once. Capture is needed because scroll events of inner elements
    // don't bubble up to window.
    window.addEventListener('wheel', closeOnScroll, { signal, passive: true })
    window.addEventListener('resize', close, { signal })
    return () => controller.abort()
  }, [isOpen])
}
