/*
 * Offers the actions for the selected image in a bottom sheet: a row of primary actions, and a
 * "More" button that unfolds sizes, transforms and the remaining actions above that row. The
 * shared action list is split into groups once, when the module loads, and SheetAction draws their
 * entries as tiles or as rows. While it is mounted, the sheet is registered as a layer with its
 * close handler and keeps the on-screen keyboard down through the inputmode of the editor's
 * surface. Unmounting puts that attribute back.
 */
import clsx from 'clsx'
import { Ellipsis } from 'lucide-react'
import { type ComponentProps, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { hideSoftKeyboard } from '@/platform/nativeApp'
import { useLayer } from '@/ui/layers'
import { selectedImage } from '../commands/images'
import { useRichTextEditor } from '../editorContext'
import { BottomSheet } from './BottomSheet'
import { useIsActionOffered, useIsPressed } from './ImageBubble'
import { type ImageAction, imageActions, imageSizes } from './imageActions'
import '../texts'

const primaryActions = imageActions.filter(({ isPrimary }) => isPrimary)
/**
 * These must match the names in imageActions. An action renamed there would drop out of the
 * transforms and, unless it is primary, appear among the other actions.
 */
const transformNames = ['rotateLeft', 'rotateRight', 'flip']
/**
 * The order on screen is that of imageActions, not that of the names above.
 */
const transformActions = imageActions.filter(({ name }) => transformNames.includes(name))
/**
 * Takes whatever is neither primary nor a transform, so a new action shows up here without further
 * changes. Looking it up by identity works because filter keeps the same objects.
 */
const otherActions = imageActions.filter((action) => !action.isPrimary && !transformActions.includes(action))

const tileClass =
  'flex min-h-14 flex-col items-center justify-center gap-1 rounded-card px-0.5 text-center text-xs leading-tight active:bg-hover'

const rowClass = 'flex h-9 items-center justify-center gap-1.5 rounded-button border px-2 text-sm active:bg-hover'

/** Actions for the selected image on phones, in a small sheet that keeps the image visible. */
export function ImageSheet({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  const { session } = useRichTextEditor()
  // Kept in the sheet itself, so each newly mounted sheet starts with the additional actions
  // folded.
  const [isMoreOpen, setMoreOpen] = useState(false)
  useLayer(true, onClose)
  useHiddenKeyboard()
  return (
    <>
      {/* A tap outside goes to the text and doesn't close the sheet, so screen readers need this button. */}
      <button
        type="button"
        aria-label={t('imageSheet.close')}
        data-sorna-image-backdrop-passthrough
        onClick={onClose}
        className="pointer-events-none fixed inset-0"
      />
      <BottomSheet
        role="dialog"
        aria-modal="true"
        aria-label={t('tiptap.imageActions')}
        data-sorna-image-density="mini"
        className="mx-auto mb-[max(0.5rem,var(--safe-area-bottom,0px))]! max-h-[min(36dvh,260px)] w-[calc(100%-24px)] max-w-[420px] overflow-y-auto rounded-window border p-1.5!"
      >
        {/* Above the row, which stays below the finger: another tap on "More" must not reach "Delete". */}
        {isMoreOpen && (
          <div data-sorna-image-more-panel className="flex flex-col gap-1.5 pb-1.5">
            {/* biome-ignore lint/a11y/useSemanticElements: a fieldset can't scroll sideways */}
            <div role="group" aria-label={t('imageSheet.sizes')} className="flex gap-1.5 overflow-x-auto">
              {imageSizes.map(({ label, run }) => (
                <button
                  key={label}
                  type="button"
                  onClick={() => run(session)}
                  className="h-9 min-w-14 flex-1 rounded-button border text-secondary active:bg-hover"
                >
                  {t(label)}
                </button>
              ))}
            </div>
            <div data-sorna-image-transform-slot>
              <div data-sorna-editor-image-transforms className="grid grid-cols-3 gap-1.5">
                {transformActions.map((action) => (
                  <SheetAction key={action.name} action={action} isRow />
                ))}
              </div>
            </div>
            <div className="grid grid-cols-2 gap-1.5">
              {otherActions.map((action) => (
                <SheetAction key={action.name} action={action} isRow />
              ))}
            </div>
          </div>
        )}
        <div className="sticky bottom-0 grid auto-cols-fr grid-flow-col gap-1 bg-elevated-solid">
          {primaryActions.map((action) => (
            <SheetAction key={action.name} action={action} data-sorna-image-primary-action />
          ))}
          <button
            type="button"
            data-sorna-image-primary-action
            data-sorna-image-more-trigger
            aria-expanded={isMoreOpen}
            onClick={() => setMoreOpen(!isMoreOpen)}
            className={clsx(tileClass, 'text-secondary aria-expanded:bg-active aria-expanded:text-accent-strong')}
          >
            <Ellipsis className="size-[18px]" />
            {t('common.more')}
          </button>
        </div>
      </BottomSheet>
    </>
  )
}

/**
 * Other button attributes are spread first in SheetAction, so its own type, label, pressed state,
 * click handler and classes win over the same props from a caller. That is how the data attributes
 * of the primary tiles get through.
 */
interface SheetActionProps extends ComponentProps<'button'> {
  action: ImageAction
  isRow?: boolean
}

function SheetAction({ action, isRow = false, ...rest }: SheetActionProps) {
  const { t } = useTranslation()
  const { session } = useRichTextEditor()
  // The visible text is the caption, or the label if the action has no caption. The label stays
  // the accessible name in both cases.
  const { icon: Icon, label, caption = label, danger, run } = action
  const isPressed = useIsPressed(action)
  // All hooks have run by the time this returns, which keeps their order the same when an action
  // stops being offered.
  if (!useIsActionOffered(action)) return null
  return (
    <button
      {...rest}
      type="button"
      aria-label={t(label)}
      aria-pressed={isPressed}
      onClick={() => {
        run(session)
        // Asked for again after each of these actions, in case running it has brought the keyboard
        // back. Nothing waits for the result.
        void hideSoftKeyboard()
      }}
      className={clsx(
        isRow ? rowClass : tileClass,
        'aria-pressed:bg-active aria-pressed:text-accent-strong',
        danger ? 'text-danger' : 'text-secondary',
      )}
    >
      <Icon className={isRow ? 'size-4' : 'size-[18px]'} />
      {t(caption)}
    </button>
  )
}

/** Hides the on-screen keyboard while the sheet is open: it would cover the image. */
function useHiddenKeyboard(): void {
  const { editor, session } = useRichTextEditor()
  useEffect(() => {
    const surface = editor.view.dom
    // null means that the attribute was absent. The cleanup then removes it instead of writing a
    // value, so the surface ends as it began.
    const before = surface.getAttribute('inputmode')
    // With "none" the browser shows no keyboard of its own, although the surface can stay focused
    // and keep its selection.
    surface.setAttribute('inputmode', 'none')
    const hide = () => void hideSoftKeyboard()
    hide()
    // Phones may show the keyboard late, and again when the app returns to the foreground.
    const timers = [50, 240, 700].map((delay) => setTimeout(hide, delay))
    // This listener covers the return to the foreground, which the timers, the last at 700 ms,
    // can't foresee.
    window.addEventListener('focus', hide)
    return () => {
      // Pending timers and the listener go first: one left behind would hide the keyboard later,
      // while the user is already typing.
      timers.forEach(clearTimeout)
      window.removeEventListener('focus', hide)
      if (before === null) surface.removeAttribute('inputmode')
      else surface.setAttribute('inputmode', before)
      // If the user has tapped into the text, the keyboard stays.
      if (selectedImage(session)) hide()
    }
  }, [editor, session])
}
