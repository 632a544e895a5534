/*
 * Edits an image on a canvas in a dialog and hands the result to the caller as a blob.
 * `useComposition` loads the image; finished edits become operations in an undo history, and a
 * layout effect passes the whole operation list to the composition whenever it changes. Drafts,
 * such as a crop frame or an open text box, stay outside the history until they are finished, so
 * changing the tool, undoing and transforming settle them first. Saving encodes the canvas that
 * was rendered last.
 */
import clsx from 'clsx'
import {
  CaretsToAxisDashedHorizontal,
  CaretsToAxisDashedVertical,
  Circle,
  Crop,
  Grid2x2,
  type LucideIcon,
  MoveUpRight,
  Pencil,
  Redo2,
  RotateCcw,
  RotateCcwSquare,
  RotateCwSquare,
  Square,
  Type,
  Undo2,
  X,
} from 'lucide-react'
import { type KeyboardEvent, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextIn } from '@/i18n'
import { getShortcutKey } from '@/lib/shortcutKey'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { initialView } from '@/ui/pictureGestures'
import { Spinner } from '@/ui/Spinner'
import { keepSelection } from '../ui/ToolbarButton'
import { type Composition, canvasToBlob, createComposition, releaseCanvas, type Transform } from './canvas'
import { type EditableImage, loadEditableImage } from './loadEditableImage'
import {
  createEditHistory,
  type EditOperation,
  pointerToCanvasPoint,
  pushEditOperation,
  redoEditOperation,
  screenToCanvasLength,
  undoEditOperation,
} from './operations'
import { TextBox, type TextBoxHandle } from './TextBox'
import { IMAGE_EDIT_COLORS, ToolOptions } from './ToolOptions'
import { type DrawingStyle, type Tool, useDrawing } from './useDrawing'
import '../texts'

interface ImageEditorDialogProps {
  open: boolean
  src: string
  /** Rotation and mirroring set in the note. They are applied to the saved image. */
  transform?: Transform
  /** Also called after the image was saved. */
  onClose(): void
  /** Saves the image. If it rejects, the dialog stays open with all edits. */
  onSave(picture: Blob): Promise<void>
}

/**
 * These act at once, unlike the modes in `tools`. The labels also serve as React keys, so they
 * must be unique.
 */
const transformButtons: readonly { label: TextIn<'tiptap'>; icon: LucideIcon; operation: EditOperation }[] = [
  { label: 'imageRotateLeft', icon: RotateCcwSquare, operation: { kind: 'rotate', degrees: -90 } },
  { label: 'imageRotateRight', icon: RotateCwSquare, operation: { kind: 'rotate', degrees: 90 } },
  { label: 'imageFlipHorizontal', icon: CaretsToAxisDashedVertical, operation: { kind: 'flip', axis: 'horizontal' } },
  { label: 'imageFlipVertical', icon: CaretsToAxisDashedHorizontal, operation: { kind: 'flip', axis: 'vertical' } },
]

/**
 * Modes, of which one at most is active; clicking the active one turns it off.
 */
const tools: readonly { tool: Tool; label: TextIn<'tiptap'>; icon: LucideIcon }[] = [
  { tool: 'pen', label: 'imageEditPen', icon: Pencil },
  { tool: 'arrow', label: 'imageEditArrow', icon: MoveUpRight },
  { tool: 'ellipse', label: 'imageEditEllipse', icon: Circle },
  { tool: 'rectangle', label: 'imageEditRectangle', icon: Square },
  { tool: 'mosaic', label: 'imageEditMosaic', icon: Grid2x2 },
  { tool: 'text', label: 'imageEditText', icon: Type },
  { tool: 'crop', label: 'imageEditCrop', icon: Crop },
]

/** Dialog to rotate, crop and draw on an image. Escape and clicks outside don't close it, to protect the edits. */
export function ImageEditorDialog({ open, ...rest }: ImageEditorDialogProps) {
  // Unmounting on close and the key for each `src` discard history, drafts and zoom, so no edits
  // carry over to another image.
  return open && <OpenDialog key={rest.src} {...rest} />
}

/**
 * Holds the state of one editing session. Finished edits are in `history`, unfinished ones in
 * `drawing` and the text box. The rendered canvas is kept in a ref, because the composition
 * creates the element, not React.
 */
function OpenDialog({ src, transform, onClose, onSave }: Omit<ImageEditorDialogProps, 'open'>) {
  const { t } = useTranslation()
  const [history, setHistory] = useState(createEditHistory)
  const [tool, setTool] = useState<Tool | null>(null)
  // The font size is a length on the screen; `addText` converts it to canvas pixels when the text
  // is finished.
  const [drawingStyle, setDrawingStyle] = useState<DrawingStyle>({
    color: IMAGE_EDIT_COLORS[0],
    thickness: 6,
    mosaicWidth: 36,
    fontSize: 36,
  })
  const [isSaving, setSaving] = useState(false)
  const { composition, type, error, setError } = useComposition(src, transform)

  // The stage is the visible area, and the frame is the image box that is zoomed and moved in it.
  // The overlay is a second canvas above the image that lets pointer events through to the frame.
  const stage = useRef<HTMLDivElement>(null)
  const frame = useRef<HTMLDivElement>(null)
  const overlay = useRef<HTMLCanvasElement>(null)
  // The canvas last returned by `render`, used for saving and for converting pointer positions.
  const displayedCanvas = useRef<HTMLCanvasElement | null>(null)
  // In canvas pixels, not screen pixels; 0 × 0 until the first render.
  const [size, setSize] = useState({ width: 0, height: 0 })
  // An error also counts as busy: it disables editing and saving, while the close button depends
  // on `isSaving` alone.
  const isBusy = !composition || error !== null || isSaving

  const addOperation = (operation: EditOperation) => setHistory((before) => pushEditOperation(before, operation))
  // Keeps its identity across renders but reads the ref when called, so callers get the current
  // canvas.
  const getCanvas = useCallback(() => displayedCanvas.current, [])
  const textBox = useRef<TextBoxHandle>(null)
  const finishText = () => textBox.current?.finish() ?? false
  const drawing = useDrawing({
    stage,
    overlay,
    getCanvas,
    tool,
    drawingStyle,
    isBusy,
    onDraw: addOperation,
    finishText,
  })
  const { view, crop, textPosition, isDrawing, cancelDraft, redraw } = drawing

  const { operations } = history
  // A layout effect runs before the browser paints, so the new canvas and its proportions appear
  // together, without a flash of the old size.
  useLayoutEffect(() => {
    if (!composition) return
    try {
      const canvas = composition.render(operations)
      displayedCanvas.current = canvas
      canvas.className = 'absolute inset-0 size-full'
      // Prepended, so that it stays below the overlay, the crop frame and the text box, which
      // follow in the DOM. A canvas that is already in the frame isn't moved.
      if (canvas.parentElement !== frame.current) frame.current?.prepend(canvas)
      setSize({ width: canvas.width, height: canvas.height })
      redraw()
    } catch (error) {
      console.error('Image edit render failed:', error)
      setError('imageEditRenderFailed')
    }
  }, [composition, operations, redraw, setError])

  // Input that isn't in `operations` yet. It blocks saving, which would leave it out, and makes
  // closing ask first.
  const hasDraft = isDrawing || crop !== null || textPosition !== null
  useLayer(hasDraft, cancelDraft)

  // The text is finished before the draft is cancelled; in reverse order, typed text could be
  // lost.
  const selectTool = (next: Tool | null) => {
    finishText()
    cancelDraft()
    setTool(next)
  }

  // `next` is passed to the setter as an updater, so the history it receives already contains an
  // operation queued just before, such as a finished text.
  const changeHistory = (next: typeof undoEditOperation) => {
    finishText()
    cancelDraft()
    setHistory(next)
  }

  // Replaces the whole history instead of adding a step, so undo can't bring the edits back. This
  // comes after `selectTool`, so that an operation added by finishing the text is dropped as well.
  const resetEdits = () => {
    selectTool(null)
    setHistory(createEditHistory())
    drawing.setView(initialView)
  }

  const addText = (text: string, position: { clientX: number; clientY: number }) => {
    if (text && displayedCanvas.current) {
      // The rectangle includes the frame's zoom and displacement, so the position and font size
      // are converted correctly at any zoom.
      const canvasRect = displayedCanvas.current.getBoundingClientRect()
      const fontSize = screenToCanvasLength(drawingStyle.fontSize, displayedCanvas.current, canvasRect)
      addOperation({
        kind: 'text',
        point: pointerToCanvasPoint(position, canvasRect, displayedCanvas.current),
        text,
        color: drawingStyle.color,
        fontSize,
      })
    }
    // Also runs for empty text, which adds no operation but still closes the box.
    drawing.setTextPosition(null)
  }

  const save = async () => {
    // Without a rendered canvas there is nothing to encode, and a second call while saving would
    // store the image twice.
    if (!displayedCanvas.current || isSaving) return
    setSaving(true)
    try {
      // The zoom is only a CSS transform on the frame, so the blob has the canvas's own
      // resolution. The dialog closes only once `onSave` has resolved.
      await onSave(await canvasToBlob(displayedCanvas.current, type))
      onClose()
    } catch (error) {
      console.error('Image edit save failed:', error)
      toast.error(t('tiptap.imageEditSaveFailed'))
    }
    // Needed after a failure, to enable the buttons for another attempt.
    setSaving(false)
  }

  // Closes without a question if there are neither operations nor a draft. Edits that were undone
  // don't count, even if they could still be redone.
  const askToClose = async () => {
    const hasEdits = operations.length > 0 || hasDraft
    const mayDiscard = hasEdits && (await showConfirmDialog({ title: t('tiptap.imageEditDiscard'), danger: true }))
    if (mayDiscard || !hasEdits) onClose()
  }

  const onKeyDown = (event: KeyboardEvent) => {
    // Alt is excluded because AltGr can be reported as Ctrl + Alt, and would otherwise trigger
    // undo while typing a character.
    if (!(event.ctrlKey || event.metaKey) || event.altKey || isBusy) return
    // Text fields keep their own undo for what is typed in them.
    if (event.target instanceof Element && event.target.closest('input, textarea, [contenteditable="true"]')) return
    const key = getShortcutKey(event)
    if (key !== 'z' && key !== 'y') return
    event.preventDefault()
    // Y redoes with or without Shift; Z redoes only with Shift and undoes otherwise.
    changeHistory(key === 'y' || event.shiftKey ? redoEditOperation : undoEditOperation)
  }

  // A 1600 × 800 canvas gives 2, so the frame's width is the smallest of 100cqw, 200cqh and
  // 1600px: it fits into the stage and isn't enlarged beyond its pixels. Before the first render,
  // 0 / 0 is NaN and the fallback 1 applies.
  const aspect = size.width / size.height || 1
  return (
    <Dialog
      open
      size="xl"
      title={t('tiptap.imageEdit')}
      isTitleHidden
      dismissible={false}
      onOpenChange={() => {}}
      onKeyDown={onKeyDown}
      className="md:h-[min(820px,94vh)]"
    >
      <header className="flex flex-none items-center gap-0.5 border-b py-1.5 pr-2 pl-4">
        <span aria-hidden className="min-w-0 flex-1 truncate font-semibold text-md">
          {t('tiptap.imageEdit')}
        </span>
        <IconButton
          size="md"
          label={t('tiptap.undo')}
          disabled={isBusy || operations.length === 0}
          onClick={() => changeHistory(undoEditOperation)}
        >
          <Undo2 />
        </IconButton>
        <IconButton
          size="md"
          label={t('tiptap.redo')}
          disabled={isBusy || history.redoStack.length === 0}
          onClick={() => changeHistory(redoEditOperation)}
        >
          <Redo2 />
        </IconButton>
        <IconButton
          size="md"
          label={t('common.reset')}
          disabled={isBusy || operations.length === 0}
          onClick={resetEdits}
        >
          <RotateCcw />
        </IconButton>
        <i aria-hidden className="mx-1 h-5 w-px bg-line" />
        <IconButton size="md" label={t('common.close')} disabled={isSaving} onClick={() => void askToClose()}>
          <X />
        </IconButton>
      </header>

      <div
        ref={stage}
        className="relative grid min-h-0 flex-1 select-none place-items-center overflow-hidden bg-surface p-3"
      >
        {error ? (
          <ErrorLine text={t(`tiptap.${error}`)} />
        ) : composition ? (
          <div className="grid size-full place-items-center [container-type:size]">
            <div
              ref={frame}
              role="img"
              aria-label={t('tiptap.imageEditCanvas')}
              {...drawing.handlers}
              style={{
                width: `min(100cqw, ${100 * aspect}cqh, ${size.width}px)`,
                aspectRatio: String(aspect),
                transform: `translate(${view.x}px, ${view.y}px) scale(${view.scale})`,
              }}
              className={clsx('relative touch-none shadow-floating', tool && 'cursor-crosshair')}
            >
              <canvas ref={overlay} className="pointer-events-none absolute inset-0 size-full" />
              {crop && (
                <div className="pointer-events-none absolute inset-0 overflow-hidden">
                  <div
                    style={{
                      left: `${(crop.x / size.width) * 100}%`,
                      top: `${(crop.y / size.height) * 100}%`,
                      width: `${(crop.width / size.width) * 100}%`,
                      height: `${(crop.height / size.height) * 100}%`,
                    }}
                    className="absolute border-2 border-white border-dashed shadow-[0_0_0_9999px_rgb(0_0_0/0.52)]"
                  />
                </div>
              )}
              {textPosition && (
                <TextBox
                  ref={textBox}
                  key={`${textPosition.x}:${textPosition.y}`}
                  point={textPosition}
                  picture={size}
                  drawingStyle={drawingStyle}
                  zoom={view.scale}
                  onDone={addText}
                  onClose={() => drawing.setTextPosition(null)}
                />
              )}
            </div>
          </div>
        ) : (
          <Spinner label={t('common.loading')} className="size-5" />
        )}
      </div>

      <footer className="flex flex-none flex-col border-t px-3 py-2 md:px-4">
        {tool && (
          // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the focus in the text on the image
          <div
            onMouseDown={keepSelection}
            className="flex min-h-9 items-center gap-2 overflow-x-auto px-1 pt-1 pb-2 [scrollbar-width:none]"
          >
            <ToolOptions
              tool={tool}
              drawingStyle={drawingStyle}
              hasCrop={crop !== null}
              onChange={setDrawingStyle}
              onCancelCrop={() => drawing.setCrop(null)}
              onApplyCrop={() => {
                // The rectangle is in canvas pixels: x = 200 on a canvas 800 wide is displayed at
                // 25%. Leaving the tool then clears the draft, which no longer fits the cropped
                // image.
                if (crop) addOperation({ kind: 'crop', rect: crop })
                selectTool(null)
              }}
            />
          </div>
        )}
        <div className="flex items-center gap-3 max-md:flex-col max-md:items-stretch">
          <div className="flex min-w-0 flex-1 items-center gap-0.5 overflow-x-auto [scrollbar-width:none]">
            {transformButtons.map(({ label, icon, operation }) => (
              <ImageEditorToolButton
                key={label}
                icon={icon}
                label={t(`tiptap.${label}`)}
                disabled={isBusy}
                onClick={() => {
                  // Drafts are settled first, because their coordinates refer to the canvas before
                  // it is rotated or mirrored.
                  selectTool(null)
                  addOperation(operation)
                }}
              />
            ))}
            <i aria-hidden className="mx-1 h-7 w-px flex-none bg-line" />
            {tools.map(({ tool: name, label, icon }) => (
              <ImageEditorToolButton
                key={name}
                icon={icon}
                label={t(`tiptap.${label}`)}
                disabled={isBusy}
                active={tool === name}
                onClick={() => selectTool(tool === name ? null : name)}
              />
            ))}
          </div>
          <div className="flex flex-none justify-end gap-2">
            <DialogActions
              onCancel={() => void askToClose()}
              busy={isSaving}
              disabled={isBusy || hasDraft}
              onClick={save}
            >
              {t(isSaving ? 'common.saving' : 'common.save')}
            </DialogActions>
          </div>
        </div>
      </footer>
    </Dialog>
  )
}

interface ToolButtonProps {
  icon: LucideIcon
  label: string
  /**
   * Omitted for buttons that act at once. React then leaves out `aria-pressed`, so they aren't
   * announced as toggles.
   */
  active?: boolean
  disabled: boolean
  onClick(): void
}

/**
 * `icon` is renamed because JSX reads lower-case tag names as HTML elements.
 */
function ImageEditorToolButton({ icon: Icon, label, active, ...rest }: ToolButtonProps) {
  return (
    <button
      {...rest}
      type="button"
      title={label}
      aria-label={label}
      aria-pressed={active}
      className="flex h-12 min-w-14 flex-none flex-col items-center justify-center gap-1 rounded-button px-1.5 text-secondary text-xs hover:bg-hover disabled:opacity-50 aria-pressed:bg-active aria-pressed:text-accent-strong"
    >
      <Icon className="size-[18px]" />
      <span className="whitespace-nowrap">{label}</span>
    </button>
  )
}

/**
 * Keys of texts under `tiptap`; the stage shows the message in place of the image.
 */
type EditorError = 'imageEditLoadFailed' | 'imageEditSvgUnsupported' | 'imageEditRenderFailed'

/**
 * Loads the image and wraps it in a composition, which is null until then. `setError` is returned
 * because the caller renders, and reports failures of that in the same state.
 */
function useComposition(src: string, transform: Transform | undefined) {
  const [composition, setComposition] = useState<Composition | null>(null)
  const [type, setType] = useState<EditableImage['type']>('image/png')
  // Split into plain values for the effect's dependencies, so that a new but equal `transform`
  // object doesn't load the image again.
  const { rotate = 0, flipX = false } = transform ?? {}
  const [error, setError] = useState<EditorError | null>(null)
  useEffect(() => {
    const beginRequest = trackLatestRequest()
    const isLatest = beginRequest()
    // Does nothing while loading, since there is no composition to release yet.
    let release = () => {}
    const load = async () => {
      try {
        const { canvas: image, type } = await loadEditableImage(src, { rotate, flipX })
        if (!isLatest()) {
          // The cleanup has already run with the empty `release`, so the canvas that arrives late
          // must be released here.
          releaseCanvas(image)
          return
        }
        const loaded = createComposition(image)
        // The composition is released before the image from which it was created.
        release = () => {
          loaded.release()
          releaseCanvas(image)
        }
        setType(type)
        setComposition(loaded)
      } catch (error) {
        // A failure of an outdated load must not replace the newer image with an error.
        if (!isLatest()) return
        console.error('Image edit load failed:', error)
        // The cause is recognized by the message alone, so this text must match the one that the
        // loader throws.
        const isSvg = error instanceof Error && error.message === 'SVG_UNSUPPORTED'
        setError(isSvg ? 'imageEditSvgUnsupported' : 'imageEditLoadFailed')
      }
    }
    void load()
    return () => {
      // Starting another request makes `isLatest` false for this one, so a load that is still
      // running no longer sets any state.
      beginRequest()
      release()
    }
  }, [src, rotate, flipX])

  return { composition, type, error, setError }
}
