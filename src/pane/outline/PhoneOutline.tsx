/*
 * Shows the outline as a full-screen dialog for phones, reusing `OutlineEntries`. The caller owns
 * the `open` flag: the close button, Radix and a chosen heading all just call `onClose`, and the
 * sheet stays until the caller passes `open` as false.
 */
import { X } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import { useTranslation } from 'react-i18next'
import type { DocumentHeading } from '@/editor/saveContract'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { ScrollArea } from '@/ui/ScrollArea'
import { OutlineEntries } from './NoteOutlinePanel'
import '../texts'

interface PhoneOutlineProps {
  open: boolean
  headings: readonly DocumentHeading[]
  /**
   * Called after `onClose`, with the position of the heading.
   */
  onSelect(pos: number): void
  onClose(): void
}

/** The outline on phones: a sheet over the whole screen. */
export function PhoneOutline({ open, headings, onSelect, onClose }: PhoneOutlineProps) {
  const { t } = useTranslation()
  // Called on each render, also while closed, because hooks may not be conditional; `open` tells
  // it whether the sheet counts.
  useLayer(open, onClose)
  // Asks for closing before reporting the position, so the caller handles the jump with the sheet
  // already on its way out.
  const select = (pos: number) => {
    onClose()
    onSelect(pos)
  }
  // There is no trigger inside, so Radix reports only requests to close, and `onClose` can serve
  // as `onOpenChange` directly.
  return (
    <Radix.Root open={open} onOpenChange={onClose}>
      <Radix.Portal>
        <Radix.Content
          asChild
          aria-describedby={undefined}
          // Restoring the focus would scroll the note back to the caret.
          onCloseAutoFocus={(event) => event.preventDefault()}
        >
          <div className="animate-slide-in-right fixed inset-0 z-dialog flex flex-col bg-bg pt-(--safe-area-top,0px) pb-(--safe-area-bottom,0px)">
            <header className="flex h-[52px] shrink-0 items-center border-line border-b pr-2 pl-4">
              <Radix.Title className="flex-1 font-semibold text-lg">{t('editor.outline')}</Radix.Title>
              <Radix.Close asChild>
                <IconButton size="lg" label={t('common.close')} title="">
                  <X />
                </IconButton>
              </Radix.Close>
            </header>
            <ScrollArea className="flex-1 px-1 py-2">
              <OutlineEntries headings={headings} indent={16} onSelect={select} />
            </ScrollArea>
          </div>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}
