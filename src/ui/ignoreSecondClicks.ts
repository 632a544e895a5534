/*
 * Users click twice where once is enough. A second press soon after the first, at the same place, does nothing unless it
 * hits what the first one pressed: a dialog, a toolbar or the next row may be there now. Typing goes on where the first
 * one has moved the focus. Nor does a press on a row that has just moved below the pointer by itself.
 */

/** What users press, beside buttons and texts. */
const controls = 'a[href], input, textarea, select, summary, label, [role], [tabindex], body > *'
/** Tabs close one after another, under the resting pointer. */
const repeatable = '[data-note-tab]'
/** Buttons that act once: they delete, send a form, or open what the second press would close again. */
const unrepeatable = 'button:is([data-danger], [type="submit"], [aria-haspopup], [aria-expanded])'
const rows = 'li, article, [data-task-id]'
/** Milliseconds between two presses. Deliberate ones on buttons that take one another's place are slower. */
const maxDelay = 500
/** Milliseconds in which users can't stop a press any more. */
const reactionTime = 500

let last = { time: Number.NEGATIVE_INFINITY, x: 0, y: 0 }
/** What the first press of a series has hit. */
let pressed: Element | null = null
let isSecond = false
let isIgnored = false
/** When rows have last moved by themselves, and where each was before. */
let lastMove = { time: Number.NEGATIVE_INFINITY, tops: new WeakMap<Element, number>() }

/** Call once at start, before other listeners. */
export function ignoreSecondClicks(): void {
  window.addEventListener('pointerdown', handlePointerDown, true)
  window.addEventListener('pointerup', (event) => isIgnored && ignore(event), true)
  window.addEventListener('mousedown', handlePress, true)
  // A drag or a scroll has begun, which is no click.
  window.addEventListener('pointercancel', () => Object.assign(last, { time: Number.NEGATIVE_INFINITY }), true)
  // Clicks by keys and scripts have no `detail`.
  const handleRest = (event: MouseEvent) => isIgnored && event.detail > 0 && ignore(event)
  for (const type of ['mouseup', 'click', 'dblclick'] as const) window.addEventListener(type, handleRest, true)
}

/** Call just before rows move by themselves: the next press may be meant for the row that was there. */
export function ignorePressesOnMovingRows(): void {
  const tops = new WeakMap([...document.querySelectorAll(rows)].map((row) => [row, topOf(row)]))
  lastMove = { time: performance.now(), tops }
}

const topOf = (element: Element) => element.getBoundingClientRect().top

function handlePointerDown(event: PointerEvent): void {
  const { timeStamp: time, clientX: x, clientY: y, target } = event
  const maxDistance = event.pointerType === 'mouse' ? 5 : 25
  isSecond = time - last.time < maxDelay && Math.hypot(x - last.x, y - last.y) < maxDistance
  last = { time, x, y }
  if (!isSecond) pressed = closest(target, 'button, [contenteditable="true"]') ?? closest(target, controls)
  handlePress(event)
  // Buttons that do nothing leave the focus in the text, such as "Send" once the field is empty.
  if (closest(target, 'button:disabled')) event.preventDefault()
}

/** Also for `mousedown`, which follows a tap when the finger has left: the page may have changed since it came. */
function handlePress(event: MouseEvent): void {
  const { target } = event
  const isElsewhere = pressed !== null && !pressed.contains(target as Node) && !closest(target, repeatable)
  const row = last.time - lastMove.time < reactionTime ? closest(target, rows) : null
  const hasJustMoved = row !== null && lastMove.tops.get(row) !== topOf(row)
  isIgnored = hasJustMoved || (isSecond && (isElsewhere || closest(target, unrepeatable) !== null))
  if (isIgnored) ignore(event)
  // The button would take the focus from the field that its first click has opened.
  else if (isSecond && event.type === 'mousedown' && closest(target, 'button') && isTyping()) event.preventDefault()
}

const isTyping = () => closest(document.activeElement, 'input, textarea, [contenteditable="true"]') !== null

const closest = (target: EventTarget | null, selector: string) =>
  target instanceof Element ? target.closest(selector) : null

function ignore(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}
