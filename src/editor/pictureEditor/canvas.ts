/*
 * Draws edit operations on canvases, for the edited image as well as for the preview of an
 * unfinished operation. A composition starts from a scaled copy of the image and runs the
 * operations through one function, which either draws on the canvas or replaces it by one of
 * another size. The order matters, because coordinates refer to the result of the previous
 * operations. The overlay uses the same drawing code, scaled to the screen, so a draft looks like
 * the final result.
 */
import type { Point } from '@/ui/pictureGestures'
import { clipRect, type EditOperation, type MosaicOperation } from './operations'

/* Image operations on canvases. The largest canvas takes 64 MB, so each is released as soon as it is replaced. */

export interface Transform {
  rotate?: 0 | 90 | 180 | 270
  flipX?: boolean
  flipY?: boolean
}

/**
 * The composition owns the canvas that `render` returns. A later `render` or `release` may draw on
 * it or set its size to 0, so callers must not keep it.
 */
export interface Composition {
  /** Returns the image after these operations. New operations are drawn on the existing canvas. */
  render(operations: readonly EditOperation[]): HTMLCanvasElement
  release(): void
}

/**
 * 4096 × 4096 pixels with 4 bytes each are the 64 MB mentioned above.
 */
const maxCanvasEdge = 4096
/**
 * Browsers ignore the quality for PNG, so it can be passed for both types.
 */
const jpegQuality = 0.92
/** Cached mosaics: the image below an operation never changes. */
const mosaics = new WeakMap<MosaicOperation, HTMLCanvasElement>()

/** Frees the memory at once: phones run out of memory before garbage collection. */
export function releaseCanvas(canvas: HTMLCanvasElement | null | undefined): void {
  if (canvas) Object.assign(canvas, { width: 0, height: 0 })
}

export function canvasToBlob(canvas: HTMLCanvasElement, type = 'image/png'): Promise<Blob> {
  return new Promise((resolve, reject) => {
    // toBlob reports a failure by passing null, for example for a canvas without pixels. This
    // turns it into a rejection.
    canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error('CANVAS_EXPORT_FAILED'))), type, jpegQuality)
  })
}

type ImageSource = HTMLImageElement | HTMLCanvasElement

interface RenderOptions {
  image: ImageSource
  transform?: Transform
  maxEdge?: number
}

/**
 * Returns a new canvas and leaves the source as it is. `maxEdge` limits the longer side; smaller
 * images are not enlarged.
 */
export function renderTransformedImage({
  image,
  transform: { rotate = 0, flipX, flipY } = {},
  maxEdge = maxCanvasEdge,
}: RenderOptions): HTMLCanvasElement {
  const natural = sizeOf(image)
  const { width, height } = fitWithinMaxEdge(natural.width, natural.height, maxEdge)
  // A quarter turn swaps width and height. `rotate % 180` is 90 for both 90 and 270.
  const canvas = rotate % 180 ? createSizedCanvas(height, width) : createSizedCanvas(width, height)
  const context = contextOf(canvas)
  context.save()
  context.imageSmoothingQuality = 'high'
  // Moving the origin to the centre makes the image turn and flip around its middle. Canvas
  // transforms act on the drawing in reverse order, so the image is flipped first and then
  // rotated.
  context.translate(canvas.width / 2, canvas.height / 2)
  context.rotate((rotate * Math.PI) / 180)
  context.scale(flipX ? -1 : 1, flipY ? -1 : 1)
  // Uses the size before the swap, because the rotation already turns these axes.
  context.drawImage(image, -width / 2, -height / 2, width, height)
  context.restore()
  return canvas
}

/**
 * 8000 × 6000 with a limit of 4096 gives the scale 0.512 and thus 4096 × 3072. A very narrow image
 * keeps at least one pixel per side.
 */
function fitWithinMaxEdge(width: number, height: number, maxEdge: number): { width: number; height: number } {
  const scale = maxEdge / Math.max(width, height)
  if (scale >= 1) return { width, height }
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

function sizeOf(picture: ImageSource): { width: number; height: number } {
  // The `width` of an image element can be its layout size, so the natural size comes first.
  const width = (picture instanceof HTMLImageElement && picture.naturalWidth) || picture.width
  const height = (picture instanceof HTMLImageElement && picture.naturalHeight) || picture.height
  if (!width || !height) throw new Error('INVALID_IMAGE_SIZE')
  return { width, height }
}

function contextOf(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  const context = canvas.getContext('2d')
  if (!context) throw new Error('CANVAS_CONTEXT_UNAVAILABLE')
  return context
}

function createSizedCanvas(width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width))
  canvas.height = Math.max(1, Math.round(height))
  return canvas
}

/** Draws the current draft on the overlay in screen resolution. The image isn't changed. */
export function redrawOverlayCanvas(
  picture: HTMLCanvasElement,
  overlay: HTMLCanvasElement,
  draft: EditOperation | null,
): void {
  // More than two canvas pixels per screen pixel would cost memory and time on each redraw.
  const ratio = Math.min(2, window.devicePixelRatio || 1)
  const width = Math.max(1, Math.round(overlay.clientWidth * ratio))
  const height = Math.max(1, Math.round(overlay.clientHeight * ratio))
  // Setting the size clears a canvas and allocates it again even if the value is the same, so this
  // is skipped while the size is unchanged.
  if (overlay.width !== width || overlay.height !== height) Object.assign(overlay, { width, height })
  const context = contextOf(overlay)
  // The previous call left its scale behind. Without the reset, clearRect would cover the wrong
  // area.
  context.setTransform(1, 0, 0, 1, 0, 0)
  context.clearRect(0, 0, width, height)
  if (!draft) return
  // From here on, coordinates are image pixels. For a picture 2000 wide on an overlay of 1000, x =
  // 500 is drawn at 250.
  context.setTransform(width / picture.width, 0, 0, height / picture.height, 0, 0)
  drawEditOperation(context, draft, picture)
}

/** `source`: the image before this operation, needed for a mosaic. */
function drawEditOperation(
  context: CanvasRenderingContext2D,
  operation: EditOperation,
  source: HTMLCanvasElement,
): void {
  const { kind } = operation
  // These change the canvas itself and have nothing to draw. applyEditOperation handles them
  // before it gets here.
  if (kind === 'rotate' || kind === 'flip' || kind === 'crop') return
  // Save and restore enclose the drawing so that the clip path of a mosaic and the styles don't
  // affect the next operation.
  context.save()
  if (kind === 'mosaic') drawMosaic(source, context, operation)
  else {
    Object.assign(context, { lineCap: 'round', lineJoin: 'round' })
    context.strokeStyle = operation.color
    context.fillStyle = operation.color
    if (kind === 'text') {
      const { point, text, fontSize } = operation
      context.font = `600 ${fontSize}px system-ui, sans-serif`
      context.textBaseline = 'top'
      text.split('\n').forEach((line, index) => {
        // The factor 1.2 must match the line height of the text field, otherwise lines would move
        // when the text is applied.
        context.fillText(line, point.x, point.y + index * 1.2 * fontSize)
      })
    } else {
      context.lineWidth = operation.lineWidth
      if (kind === 'pen') drawPenStroke(context, operation.points)
      else if (kind === 'arrow') drawArrow(context, operation.start, operation.end, operation.lineWidth)
      else drawBox(context, kind, operation.start, operation.end)
    }
  }
  context.restore()
}

/**
 * Draws the pixelated image over the whole area, while the clip path lets it through just along
 * the stroke. The smoothing is off so that enlarged pixels become blocks with hard edges.
 */
function drawMosaic(source: HTMLCanvasElement, context: CanvasRenderingContext2D, operation: MosaicOperation): void {
  if (operation.points.length === 0) return
  clipToStrokePath(context, operation.points, operation.lineWidth)
  context.imageSmoothingEnabled = false
  context.drawImage(pixelate(source, operation), 0, 0, source.width, source.height)
}

/**
 * Builds the outline of a thick line with round ends: a circle around each point and a rectangle
 * between neighbours. A single point gives a circle.
 */
function clipToStrokePath(context: CanvasRenderingContext2D, points: readonly Point[], width: number): void {
  const radius = width / 2
  const path = new Path2D()
  points.forEach((point, index) => {
    path.moveTo(point.x + radius, point.y)
    path.arc(point.x, point.y, radius, 0, Math.PI * 2)
    const next = points[index + 1]
    if (!next) return
    // Equal neighbours have the distance 0; dividing by 1 instead avoids NaN.
    const length = Math.hypot(next.x - point.x, next.y - point.y) || 1
    // Perpendicular to the segment and as long as the radius. From (0, 0) to (10, 0) with width 4
    // it is (0, 2), so the rectangle reaches from y = -2 to y = 2.
    const normal = { x: (-(next.y - point.y) / length) * radius, y: ((next.x - point.x) / length) * radius }
    // Same direction as the circles: otherwise overlapping parts would count as outside.
    path.moveTo(point.x - normal.x, point.y - normal.y)
    path.lineTo(next.x - normal.x, next.y - normal.y)
    path.lineTo(next.x + normal.x, next.y + normal.y)
    path.lineTo(point.x + normal.x, point.y + normal.y)
    path.closePath()
  })
  context.clip(path)
}

/**
 * Shrinks the image so that one pixel stands for one block: 2000 × 1000 with block size 24 becomes
 * 84 × 42. The cache is keyed by the operation object, so a draft that is extended in place keeps
 * its mosaic while it is drawn.
 */
function pixelate(source: HTMLCanvasElement, operation: MosaicOperation): HTMLCanvasElement {
  let pixelated = mosaics.get(operation)
  if (!pixelated) {
    const size = Math.max(4, operation.blockSize)
    pixelated = createSizedCanvas(Math.ceil(source.width / size), Math.ceil(source.height / size))
    const context = contextOf(pixelated)
    context.imageSmoothingQuality = 'high'
    context.drawImage(source, 0, 0, pixelated.width, pixelated.height)
    mosaics.set(operation, pixelated)
  }
  return pixelated
}

function drawBox(context: CanvasRenderingContext2D, kind: 'rectangle' | 'ellipse', a: Point, b: Point): void {
  const [width, height] = [Math.abs(b.x - a.x), Math.abs(b.y - a.y)]
  // The drag may go in any direction, so the top left corner is calculated from both points.
  const [left, top] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  context.beginPath()
  if (kind === 'rectangle') context.rect(left, top, width, height)
  else context.ellipse(left + width / 2, top + height / 2, width / 2, height / 2, 0, 0, Math.PI * 2)
  context.stroke()
}

function drawArrow(context: CanvasRenderingContext2D, start: Point, end: Point, lineWidth: number): void {
  const angle = Math.atan2(end.y - start.y, end.x - start.x)
  // The head grows with the line, 24 pixels for width 6, but stays visible on thin lines. Its two
  // sides are 30 degrees from the shaft.
  const head = Math.max(12, 4 * lineWidth)
  context.beginPath()
  context.moveTo(start.x, start.y)
  context.lineTo(end.x, end.y)
  for (const side of [-Math.PI / 6, Math.PI / 6]) {
    context.moveTo(end.x, end.y)
    context.lineTo(end.x - head * Math.cos(angle + side), end.y - head * Math.sin(angle + side))
  }
  context.stroke()
}

function drawPenStroke(context: CanvasRenderingContext2D, points: readonly Point[]): void {
  const [first] = points
  if (!first) return
  context.beginPath()
  context.moveTo(first.x, first.y)
  for (const { x, y } of points.slice(1)) context.lineTo(x, y)
  // A line of length 0 isn't drawn, but a tap should draw a dot.
  if (points.length === 1) context.lineTo(first.x + 0.01, first.y + 0.01)
  context.stroke()
}

/**
 * Remembers the last canvas and the operations drawn on it, so adding one operation doesn't redraw
 * the whole image. `image` itself is neither changed nor released.
 */
export function createComposition(image: HTMLCanvasElement): Composition {
  let canvas: HTMLCanvasElement | null = null
  let drawnOperations: readonly EditOperation[] = []
  function release(): void {
    releaseCanvas(canvas)
    canvas = null
  }
  return {
    release,
    render(operations) {
      const before = canvas
      const added = operations.slice(drawnOperations.length)
      // Compares by identity, so operations must not be copied or modified between calls. After
      // undo the new list is shorter, the comparison fails at the missing entry, and the image is
      // composed again from the start.
      const canContinue = before && drawnOperations.every((operation, index) => operation === operations[index])
      if (!canContinue) release()
      // After an error, the partly drawn canvas must not be used again.
      canvas = null
      canvas = canContinue ? added.reduce(applyEditOperation, before) : composeEditedImage({ image, operations })
      drawnOperations = operations
      return canvas
    },
  }
}

/** Draws on the canvas, or returns a new one if the operation changes its size. */
function applyEditOperation(canvas: HTMLCanvasElement, operation: EditOperation): HTMLCanvasElement {
  let next: HTMLCanvasElement
  if (operation.kind === 'rotate' || operation.kind === 'flip') {
    // -90 degrees becomes 270, since Transform has no negative angles.
    const transform: Transform =
      operation.kind === 'rotate'
        ? { rotate: operation.degrees === 90 ? 90 : 270 }
        : { flipX: operation.axis === 'horizontal', flipY: operation.axis === 'vertical' }
    // No size limit here: scaling would shift the coordinates of the operations that follow.
    next = renderTransformedImage({ image: canvas, transform, maxEdge: Number.MAX_SAFE_INTEGER })
  } else if (operation.kind === 'crop') {
    const { x, y, width, height } = clipRect(operation.rect, canvas)
    next = createSizedCanvas(width, height)
    contextOf(next).drawImage(canvas, x, y, width, height, 0, 0, next.width, next.height)
  } else {
    drawEditOperation(contextOf(canvas), operation, canvas)
    return canvas
  }
  // Reached just for operations that made a new canvas. The old one is needed as the source until
  // then.
  releaseCanvas(canvas)
  return next
}

interface ComposeOptions {
  image: ImageSource
  operations: readonly EditOperation[]
  maxEdge?: number
}

/**
 * The first step makes a copy even without any transform, because applyEditOperation draws on its
 * canvas and may release it.
 */
function composeEditedImage({ image, operations, maxEdge = maxCanvasEdge }: ComposeOptions): HTMLCanvasElement {
  return operations.reduce(applyEditOperation, renderTransformedImage({ image, maxEdge }))
}
