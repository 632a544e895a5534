import { Scaling, X } from 'lucide-react'
import { Fragment } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '@/ui/IconButton'
import { selectedImage } from '../commands/images'
import { useRichTextEditor } from '../editorContext'
import { BottomSheet } from './BottomSheet'
import type { Place } from './bubblePlaces'
import { useCaret } from './caret'
import { FloatingBar } from './FloatingBar'
import { type ImageAction, imageActions, imageSizes } from './imageActions'
import { ToolbarButton, ToolbarDivider } from './ToolbarButton'
import { ToolbarPopover } from './ToolbarPopover'

function useIsPressed({ isPressed }: ImageAction): boolean | undefined {
  const { session } = useRichTextEditor()
  return useCaret(isPressed && (() => isPressed({ ...selectedImage(session) })))
}

/** Over the selected picture. */
export function ImageBubble({ menu }: { menu: Place }) {
  const { t } = useTranslation()
  return (
    <FloatingBar place={menu} room={280} label={t('tiptap.imageActions')}>
      {imageActions.map((action) => (
        <BubbleAction key={action.name} action={action} />
      ))}
      <ToolbarDivider />
      <SizeList />
    </FloatingBar>
  )
}

function BubbleAction({ action }: { action: ImageAction }) {
  const { t } = useTranslation()
  const { session } = useRichTextEditor()
  const { icon: Icon, label, danger, run } = action
  return (
    <ToolbarButton title={t(label)} danger={danger} isActive={useIsPressed(action)} onClick={() => run(session)}>
      <Icon />
    </ToolbarButton>
  )
}

function SizeList() {
  const { t } = useTranslation()
  const { session } = useRichTextEditor()
  return (
    <ToolbarPopover title={t('tiptap.imageMoreSizes')} icon={<Scaling />} align="end" className="min-w-28 p-1.5!">
      {(close) =>
        imageSizes.map(({ label, run }, index) => (
          <Fragment key={label}>
            {index === imageSizes.length - 1 && <hr className="ui-separator" />}
            <button
              type="button"
              className="ui-menu-item"
              onClick={() => {
                close()
                run(session)
              }}
            >
              {t(label)}
            </button>
          </Fragment>
        ))
      }
    </ToolbarPopover>
  )
}

/** The same on a phone, at the lower edge. */
export function ImageSheet({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  const { session } = useRichTextEditor()
  return (
    <BottomSheet className="px-3 pb-[calc(12px+var(--safe-area-bottom,0px))]">
      <header className="flex items-center justify-between pl-1.5">
        <h2 className="font-semibold text-md">{t('tiptap.imageActions')}</h2>
        <IconButton label={t('common.close')} title="" size="lg" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <div className="grid grid-cols-4 gap-1">
        {imageActions.map((action) => (
          <SheetAction key={action.name} action={action} />
        ))}
      </div>
      <h3 className="ui-caption px-1.5 pt-3 pb-2">{t('tiptap.imageMoreSizes')}</h3>
      <div className="grid grid-cols-5 gap-1.5">
        {imageSizes.map(({ label, run }) => (
          <button
            key={label}
            type="button"
            onClick={() => run(session)}
            className="h-10 rounded-button border text-secondary active:bg-hover"
          >
            {t(label)}
          </button>
        ))}
      </div>
    </BottomSheet>
  )
}

function SheetAction({ action }: { action: ImageAction }) {
  const { t } = useTranslation()
  const { session } = useRichTextEditor()
  const { icon: Icon, label, caption = label, danger, run } = action
  return (
    <button
      type="button"
      aria-label={t(label)}
      aria-pressed={useIsPressed(action)}
      onClick={() => run(session)}
      className={`flex min-h-16 flex-col items-center justify-center gap-1.5 rounded-card px-1 text-sm leading-tight active:bg-hover aria-pressed:bg-active aria-pressed:text-accent-strong ${danger ? 'text-danger' : 'text-secondary'}`}
    >
      <Icon className="size-[18px]" />
      {t(caption)}
    </button>
  )
}
