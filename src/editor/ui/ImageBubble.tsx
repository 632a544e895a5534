/*
 * Shows a floating bar with the actions for the selected image and a popover with its sizes, and
 * provides two hooks that the image sheet uses as well. Each button is built from an entry of the
 * shared action list and asks the hooks whether the action is pressed and whether it is offered.
 * The hooks pass a copy of the selected image's data to the action's own predicate inside an
 * editor selector, so the answers follow the editor's state.
 */
import { Scaling } from 'lucide-react'
import { Fragment } from 'react'
import { useTranslation } from 'react-i18next'
import { selectedImage } from '../commands/images'
import { useRichTextEditor } from '../editorContext'
import { type Point, pictureToolsWidth } from './bubblePositions'
import { FloatingBar } from './FloatingBar'
import { type ImageAction, imageActions, imageSizes } from './imageActions'
import { ToolbarButton, ToolbarDivider } from './ToolbarButton'
import { ToolbarPopover } from './ToolbarPopover'
import { useEditorSelector } from './useEditorSelector'
import '../texts'

/** State of a toggle action; undefined for other actions. */
export function useIsPressed({ isPressed }: ImageAction): boolean | undefined {
  const { session } = useRichTextEditor()
  // Without a selected image the spread gives an empty object, so the predicate sees undefined
  // fields instead of failing.
  return useEditorSelector(isPressed && (() => isPressed({ ...selectedImage(session) })))
}

export function useIsActionOffered({ isOffered }: ImageAction): boolean {
  const { session } = useRichTextEditor()
  // Only an explicit false hides an action. One without an isOffered predicate yields undefined
  // here and counts as offered.
  return useEditorSelector(isOffered && (() => isOffered({ ...selectedImage(session) }))) !== false
}

export function ImageBubble({ menu }: { menu: Point }) {
  const { t } = useTranslation()
  return (
    <FloatingBar position={menu} assumedWidth={pictureToolsWidth} label={t('tiptap.imageActions')}>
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
  const isActive = useIsPressed(action)
  // This hook comes last but before the return, so the hooks run in the same order whether or not
  // the action is offered.
  if (!useIsActionOffered(action)) return null
  return (
    <ToolbarButton title={t(label)} danger={danger} active={isActive} onClick={() => run(session)}>
      <Icon />
    </ToolbarButton>
  )
}

/**
 * The separator stands before the last size, so the order of imageSizes decides which one is set
 * apart: of four, the one at index 3.
 */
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
              onClick={() => {
                close()
                run(session)
              }}
              className="ui-menu-item"
            >
              {t(label)}
            </button>
          </Fragment>
        ))
      }
    </ToolbarPopover>
  )
}
