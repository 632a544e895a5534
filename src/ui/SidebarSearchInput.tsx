/*
 * A search field whose text is shared through module variables and events. Typing changes the
 * visible text at once and restarts a timer; when that runs out, or earlier on Enter or blur,
 * `commit` stores the text and announces it. `typing` holds what is unfinished between renders:
 * the waiting text, its timer and the state of an IME composition. In the other direction, a sync
 * event sets the text unless that would overwrite unfinished typing.
 */
import clsx from 'clsx'
import {
  type ChangeEvent,
  type ComponentProps,
  type RefObject,
  useCallback,
  useEffect,
  useImperativeHandle,
  useRef,
  useState,
} from 'react'
import { announce, on } from '@/lib/events'
import { Spinner } from './Spinner'

/**
 * Milliseconds without a change before the text is announced. With 'a' typed at 0 and 'ab' at 100,
 * only 'ab' is announced, at 320.
 */
const searchDelay = 220
const focusRestoreDelay = 60
/**
 * Outlives the fields, so one that mounts later starts with the last announced text. A text that
 * still waits isn't in here.
 */
let sharedValue = ''
let isSharedPending = false

/** Reports its text only by events: delayed during typing, and once per IME composition. All fields share one text. */
export function SidebarSearchInput({
  ref,
  className,
  value: _value,
  defaultValue: _defaultValue,
  onChange: _onChange,
  onCompositionStart,
  onCompositionEnd,
  onBlur,
  onKeyDown,
  ...rest
}: ComponentProps<'input'>) {
  const inputRef = useRef<HTMLInputElement>(null)
  useImperativeHandle(ref, () => inputRef.current as HTMLInputElement)
  const [text, setText] = useState(getSidebarSearchValue)
  const [isPending, setPending] = useState(isSidebarSearchPending)
  // In a ref, because timers and microtasks need the current values and a change needs no render.
  // The object stays the same, so the callbacks that depend on it do too.
  const typing = useRef({
    isComposing: false,
    /** A composition has ended, but its text isn't scheduled yet. */
    hasJustComposed: false,
    composed: undefined as string | undefined, // scheduled already: a change event may repeat it
    timer: undefined as ReturnType<typeof setTimeout> | undefined,
    value: undefined as string | undefined,
    restoresFocus: false,
  }).current

  const stopTimer = useCallback(() => {
    clearTimeout(typing.timer)
    typing.timer = undefined
  }, [typing])

  // Announces the waiting text, or the one passed in. With neither, it only clears the timer. The
  // waiting text is cleared first, so it can't be announced twice.
  const commit = useCallback(
    (value = typing.value) => {
      stopTimer()
      typing.value = undefined
      if (value === undefined) return
      setSidebarSearchPending(false)
      publishSidebarSearch(value)
      if (typing.restoresFocus) restoreFocusSoon(inputRef)
    },
    [typing, stopTimer],
  )

  // Starts the delay anew. Clearing the field doesn't wait: '' isn't undefined, so `commit`
  // announces it at once.
  const schedule = (value: string) => {
    stopTimer()
    typing.value = value
    setSidebarSearchPending(true)
    if (value) typing.timer = setTimeout(() => commit(), searchDelay)
    else commit()
  }

  const hasFocus = () => document.activeElement === inputRef.current

  const handleChange = (event: ChangeEvent<HTMLInputElement>) => {
    const { value } = event.target
    setText(value)
    const native = event.nativeEvent as InputEvent
    // Changes by scripts are shown but don't start a search.
    if (typing.isComposing || native.isComposing || !native.isTrusted) return
    // If this event precedes the microtask from the end of a composition, the text is scheduled
    // here and the microtask must skip it.
    typing.hasJustComposed = false
    // If the microtask came first, the same text is already waiting, and its timer keeps running.
    // The mark counts for one change event only.
    const isDuplicate = value === typing.composed
    typing.composed = undefined
    if (isDuplicate) return
    typing.restoresFocus = hasFocus()
    schedule(value)
  }

  useEffect(() => {
    const applySync = (sync?: { value: string }) => {
      const next = sync?.value
      if (typeof next !== 'string') return
      if (!shouldApplySearchSync(next, typing.value, typing.timer !== undefined, typing.isComposing)) return
      typing.hasJustComposed = false
      typing.composed = undefined
      // The waiting text has arrived from outside, so this field no longer needs to announce it.
      if (next === typing.value) {
        stopTimer()
        typing.value = undefined
        setSidebarSearchPending(false)
      }
      setText(next)
    }
    const unsubscribers = [
      on('sorna:sidebar-search-pending', (state) => setPending(!!state?.pending)),
      on('sorna:sidebar-search-sync', applySync),
    ]
    // On unmount, a waiting text is dropped without being announced. The pending state is shared,
    // so it has to be reset here: the timer that would do it is gone.
    return () => {
      for (const stop of unsubscribers) stop()
      stopTimer()
      setSidebarSearchPending(false)
    }
  }, [typing, stopTimer])
  return (
    <>
      <input
        {...rest}
        ref={inputRef}
        value={text}
        aria-busy={isPending}
        onChange={handleChange}
        onCompositionStart={(event) => {
          // Drops a waiting text. The end of the composition schedules the whole content of the
          // field instead.
          Object.assign(typing, { isComposing: true, hasJustComposed: false, composed: undefined, value: undefined })
          stopTimer()
          setSidebarSearchPending(false)
          onCompositionStart?.(event)
        }}
        onCompositionEnd={(event) => {
          const input = event.currentTarget
          Object.assign(typing, { isComposing: false, hasJustComposed: true, restoresFocus: hasFocus() })
          setText(input.value)
          // Some browsers send another change event after the composition. It must not start a second search.
          queueMicrotask(() => {
            // A change event, a sync or a new composition may have dealt with the text in the
            // meantime.
            if (!typing.hasJustComposed || !input.isConnected) return
            typing.hasJustComposed = false
            typing.composed = input.value
            schedule(input.value)
          })
          onCompositionEnd?.(event)
        }}
        onBlur={(event) => {
          // Without a running timer there is nothing new, so leaving the field starts no search.
          if (typing.timer !== undefined) commit(event.currentTarget.value)
          onBlur?.(event)
        }}
        onKeyDown={(event) => {
          if (event.key === 'Enter' && typing.timer !== undefined) commit(event.currentTarget.value)
          onKeyDown?.(event)
        }}
        className={clsx('ui-field pr-8', className)}
      />
      {isPending && (
        <span
          aria-hidden
          data-sidebar-search-loading
          className="pointer-events-none absolute inset-y-0 right-2.5 flex items-center text-tertiary"
        >
          <Spinner className="size-3.5" />
        </span>
      )}
    </>
  )
}

const getSidebarSearchValue = () => sharedValue

const isSidebarSearchPending = () => isSharedPending

function publishSidebarSearch(value: string): void {
  // Stored before the event, so that a field mounted in response already starts with the new text.
  sharedValue = value
  announce('sorna:sidebar-search-change', { value })
}

function setSidebarSearchPending(pending: boolean): void {
  isSharedPending = pending
  announce('sorna:sidebar-search-pending', { pending })
}

/** Text from another field replaces this field's text only if the user isn't typing here, or if both are equal. */
function shouldApplySearchSync(
  value: string,
  pendingValue: string | undefined,
  isTimerRunning: boolean,
  isComposing: boolean,
): boolean {
  // While 'ab' waits, a sync with 'a' is ignored and one with 'ab' is applied. Without a timer,
  // both are applied.
  return !isComposing && (!isTimerRunning || value === pendingValue)
}

/** Restores the focus if the search results have taken it while the user types. */
function restoreFocusSoon(inputRef: RefObject<HTMLInputElement | null>): void {
  setTimeout(() => {
    const input = inputRef.current
    const active = document.activeElement
    // Focus on the body means that no element has it. If the user has moved on to another element
    // outside the search center, it stays there.
    if (!input || (active !== document.body && !active?.closest('[data-swipe-blocker="search-center"]'))) return
    input.focus({ preventScroll: true })
    input.setSelectionRange(input.value.length, input.value.length)
  }, focusRestoreDelay)
}
