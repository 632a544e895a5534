/*
 * Users click twice where once is enough. If the first click has put something else below the pointer, such as a dialog,
 * a panel or the next row of a list, the second one does nothing there, and the focus stays where the first has moved
 * it. A form is sent once.
 */

/** What users press or write in. */
const controls = 'button, a[href], input, textarea, select, summary, label, [role], [tabindex], body > *'
/** On touch screens, quick taps go through pages with buttons at the same place. Only dialogs and menus are exceptions. */
const layers = 'body > *'
/** Tabs close one after another, under the resting pointer. */
const repeatable = '[data-note-tab]'
/** Milliseconds and pixels between two presses at the same place. Pointer events don't count them. */
const [maxDelay, maxDistance] = [400, 5]

let last = { time: Number.NEGATIVE_INFINITY, x: 0, y: 0, path: [] as EventTarget[], isTouch: false }
/** The pressed element and those around it, at the first press of a series. */
let firstPath: readonly EventTarget[] = []
let isIgnored = false

/** Call once at start, before other listeners. */
export function ignoreSecondClicks(): void {
  const options = { capture: true }
  window.addEventListener('pointerdown', handlePointerDown, options)
  window.addEventListener('pointerup', (event) => isIgnored && event.stopImmediatePropagation(), options)
  window.addEventListener('mousedown', handleMouseDown, options)
  for (const type of ['mouseup', 'click', 'dblclick'] as const) window.addEventListener(type, handleMouse, options)
}

function handlePointerDown(event: PointerEvent): void {
  const { timeStamp: time, clientX: x, clientY: y } = event
  const isSecond = time - last.time < maxDelay && Math.hypot(x - last.x, y - last.y) < maxDistance
  isIgnored = isSecond && isElsewhere(event)
  if (isIgnored) event.stopImmediatePropagation()
  last = { time, x, y, path: event.composedPath(), isTouch: event.pointerType === 'touch' }
  if (!isSecond) firstPath = last.path
}

function handleMouseDown(event: MouseEvent): void {
  // `detail` counts the clicks of a series, as the system does.
  if (event.detail < 2) firstPath = last.path
  else if (isElsewhere(event)) ignore(event)
  // The first click may have moved the focus from the button to a field.
  else if (event.target instanceof Element && event.target.closest('button')) event.preventDefault()
}

function handleMouse(event: MouseEvent): void {
  if (event.detail > 1 && (isElsewhere(event) || isSecondSubmit(event))) ignore(event)
}

const isSecondSubmit = ({ type, target }: Event) =>
  type === 'click' && target instanceof Element && target.closest('[type="submit"]') !== null

function isElsewhere({ target }: Event): boolean {
  if (!(target instanceof Element) || target.closest(repeatable)) return false
  if (last.isTouch) return !isPressed(target.closest(layers))
  const button = firstPath.find((one) => one instanceof HTMLButtonElement)
  if (button) return !button.contains(target)
  return !isPressed(target.closest('[contenteditable="true"]') ?? target.closest(controls))
}

const isPressed = (element: Element | null) => element === null || firstPath.includes(element)

function ignore(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}
