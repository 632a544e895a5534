/*
 * Tests the dialogs and toasts through the module's public functions: questions are asked as other
 * code would ask them, then answered with keys and clicks on the rendered host. The dialog tests
 * follow one pattern, in which `ask` starts a question, `asked` waits for its dialog, and the
 * promise is checked last. The toast tests read the store by subscription and render nothing.
 * Since that store outlives a test, they dismiss what they add.
 */
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { StrictMode } from 'react'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { changeLanguage, startI18n } from '@/i18n'
import { DialogHost, showChoiceDialog, showConfirmDialog, showPromptDialog, subscribeToasts, toast } from './index'

beforeEach(async () => {
  startI18n()
  // Buttons are found by their English labels.
  await changeLanguage('en')
})

afterEach(() => {
  // Unmounting also unregisters the host, so the next test starts without one.
  cleanup()
  vi.restoreAllMocks()
})

/**
 * Strict mode runs the host's effect, its cleanup and the effect again, so these tests also show
 * that a remount doesn't cancel requests already taken over. The button and the input are places
 * for the focus to return to.
 */
function renderHost() {
  return render(
    <StrictMode>
      <DialogHost>
        <button type="button">page</button>
        <input />
      </DialogHost>
    </StrictMode>,
  )
}

/**
 * `act` renders the pushed request before this returns. The promise isn't awaited inside, as it
 * settles only after the dialog is answered.
 */
function ask<T>(question: () => Promise<T>): Promise<T> {
  let answer: Promise<T> | undefined
  act(() => {
    answer = question()
  })
  return answer as Promise<T>
}

/** Waits until the dialog is open and has set the focus. */
async function asked(title: string): Promise<HTMLElement> {
  const dialog = await screen.findByRole('dialog', { name: title })
  // Longer than the 30 ms after which `DialogView` moves the focus.
  await act(() => new Promise((resolve) => setTimeout(resolve, 50)))
  return dialog
}

describe('dialogs', () => {
  it('shows requests from before the host was mounted, and Escape cancels only the top one', async () => {
    // Both wait in the queue. The host has to mount within 100 ms, or the browser's dialogs would
    // be used.
    const first = showConfirmDialog({ title: 'first' })
    const second = showPromptDialog({ title: 'second' })
    renderHost()
    await asked('second')
    await userEvent.keyboard('{Escape}')
    expect(await second).toBeNull()
    // Still open and answerable, so Escape reached the second dialog alone.
    await userEvent.click(within(await asked('first')).getByRole('button', { name: 'OK' }))
    expect(await first).toBe(true)
  })

  it('activates the focused button on Enter', async () => {
    renderHost()
    const plain = ask(() => showConfirmDialog({ title: 'plain' }))
    await asked('plain')
    expect(document.activeElement?.textContent).toBe('OK')
    await userEvent.keyboard('{Enter}')
    expect(await plain).toBe(true)

    const dangerous = ask(() => showConfirmDialog({ title: 'dangerous', danger: true }))
    await asked('dangerous')
    // The focus is on Cancel, so the same key now declines.
    await userEvent.keyboard('{Enter}')
    expect(await dangerous).toBe(false)

    // The default choice comes second, which shows that the focus follows the variant and not the
    // position.
    const choices = [
      { value: 'keep', label: 'Keep', variant: 'outline' as const },
      { value: 'strip', label: 'Strip', variant: 'default' as const },
    ]
    for (const danger of [false, true]) {
      const title = `choice ${danger}`
      const choice = ask(() => showChoiceDialog({ title, choices, danger }))
      await asked(title)
      await userEvent.keyboard('{Enter}')
      expect(await choice).toBe(danger ? null : 'strip')
    }

    const prompt = ask(() => showPromptDialog({ title: 'prompt', defaultValue: 'text' }))
    const dialog = await asked('prompt')
    // Away from the field, Enter must click the focused button instead of submitting "text".
    within(dialog).getByRole('button', { name: 'Cancel' }).focus()
    await userEvent.keyboard('{Enter}')
    expect(await prompt).toBeNull()
  })

  it('ignores an Enter key that is held since before the question', async () => {
    renderHost()
    // The two cases differ without the check for held keys: a plain question would be confirmed, a
    // dangerous one cancelled by the focused button.
    for (const danger of [false, true]) {
      const answer = ask(() => showConfirmDialog({ title: 'held', danger }))
      const dialog = await asked('held')
      // `fireEvent` returns false if the default was prevented, which is what keeps a browser from
      // clicking the focused button.
      const isPressed = fireEvent.keyDown(document.activeElement!, { key: 'Enter', repeat: true })
      expect([isPressed, dialog.isConnected]).toEqual([false, true])
      await userEvent.click(within(dialog).getByRole('button', { name: 'Cancel' }))
      expect(await answer).toBe(false)
    }
  })

  it('keeps a prompt open until its text is valid, and returns the text untrimmed', async () => {
    renderHost()
    const answer = ask(() =>
      showPromptDialog({ title: 'name', validate: (text) => (text.includes('/') ? 'no slashes' : null) }),
    )
    const dialog = await asked('name')
    // Two spaces count as empty, so the "required" error appears before `validate` is asked.
    await userEvent.keyboard('  {Enter}')
    const field = within(dialog).getByRole('textbox')
    expect(field.getAttribute('aria-invalid')).toBe('true')
    // The field now holds "  a/b", which isn't blank and fails in `validate`.
    await userEvent.keyboard('a/b{Enter}')
    expect(within(dialog).getByRole('alert').textContent).toBe('no slashes')
    await userEvent.clear(field)
    await userEvent.keyboard(' a b {Enter}')
    expect(await answer).toBe(' a b ')
  })

  it('ignores Enter and Escape during IME composition, also in Safari', async () => {
    renderHost()
    const answer = ask(() => showPromptDialog({ title: 'name', defaultValue: '会' }))
    const field = within(await asked('name')).getByRole('textbox')
    // Key code 229 marks keys that an input method handles. Safari sends such an Enter after the
    // composition has ended, when `isComposing` is already false, so the code is the only sign.
    for (const key of ['Enter', 'Escape']) fireEvent.keyDown(field, { key, keyCode: 229 })
    // Had one of the keys come through, the answer would be '会' or null.
    await userEvent.type(field, '议{Enter}')
    expect(await answer).toBe('会议')
  })

  it('restores the focus, and cancels open dialogs when the host unmounts', async () => {
    const { unmount } = renderHost()
    screen.getByRole('button', { name: 'page' }).focus()
    const choice = ask(() => showChoiceDialog({ title: 'choice', choices: [{ value: 'a', label: 'A' }] }))
    await userEvent.click(within(await asked('choice')).getByRole('button', { name: 'A' }))
    expect(await choice).toBe('a')
    // Gives the deferred return of the focus time to run.
    await act(() => new Promise((resolve) => setTimeout(resolve, 20)))
    expect(document.activeElement?.textContent).toBe('page')

    // A focus that the user has moved meanwhile stays.
    const quick = ask(() => showConfirmDialog({ title: 'quick' }))
    // Unlike `userEvent`, this click is synchronous, so the next line moves the focus before the
    // deferred return runs.
    fireEvent.click(within(await asked('quick')).getByRole('button', { name: 'OK' }))
    screen.getByRole('textbox').focus()
    expect(await quick).toBe(true)
    await act(() => new Promise((resolve) => setTimeout(resolve, 20)))
    expect(document.activeElement?.tagName).toBe('INPUT')

    const left = ask(() => showConfirmDialog({ title: 'left' }))
    await asked('left')
    unmount()
    // The host answers open requests with null on unmount, which becomes false for a confirm.
    expect(await left).toBe(false)
  })

  it('uses the browser dialogs without a host', async () => {
    const confirm = vi.fn(() => true)
    vi.stubGlobal('confirm', confirm)
    // Nothing is rendered here, so the request waits out its 100 ms first.
    expect(await showConfirmDialog({ title: 'Leave?', description: 'Unsaved text.' })).toBe(true)
    expect(confirm).toHaveBeenCalledWith('Leave?\n\nUnsaved text.')
    expect(await showChoiceDialog({ title: 'Which?', choices: [{ value: 'a', label: 'A' }] })).toBe('a')
    vi.unstubAllGlobals()
  })
})

describe('toasts', () => {
  it('disappear after their duration, or stay until dismissed', () => {
    // Has to come before the first toast, whose timer would otherwise be a real one.
    vi.useFakeTimers()
    const seen: string[] = []
    const unsubscribe = subscribeToasts((toasts) => seen.push(toasts.map(({ message }) => message).join()))
    toast.info('short')
    // A duration of 0 sets no timer.
    const staying = toast.error('long', 0)
    // "short" is under 30 characters, so it gets the minimum of 2800 ms.
    vi.advanceTimersByTime(2800)
    toast.dismiss(staying)
    unsubscribe()
    // One entry for the subscription itself, then one per change: added, added, timed out,
    // dismissed.
    expect(seen).toEqual(['', 'short', 'short,long', 'long', ''])
    vi.useRealTimers()
  })

  it('stay long enough to be read, errors longer', () => {
    // The first has 94 characters, 64 above the base of 30: 2800 + 64 × 60 = 6640 ms, or 10480 as
    // an error. The second has 27, of which 26 count triple, so 79: 5740 ms, or 8680 as an error.
    const sentences = [
      'The reverse proxy before the server takes no request of this size. Its limit has to be raised.',
      '服务器前的反向代理不接受这么大的请求，请调高其大小限制',
    ]
    // Reads the duration from the immediate first call of the listener, then unsubscribes at once.
    const shownFor = (id: number) => {
      let duration = 0
      subscribeToasts((toasts) => {
        duration = toasts.find((one) => one.id === id)?.duration ?? duration
      })()
      toast.dismiss(id)
      return duration
    }
    for (const sentence of sentences) {
      expect(shownFor(toast.info(sentence))).toBeGreaterThan(5000)
      expect(shownFor(toast.error(sentence))).toBeGreaterThan(8000)
    }
    // 13 characters, and 4 × 3 = 12 in the next line: both below the base, so even errors get the
    // minimum.
    expect(shownFor(toast.error('Upload failed'))).toBe(2800)
    expect(shownFor(toast.error('上传失败'))).toBe(2800)
    // 14000 characters would take almost half an hour without the cap.
    expect(shownFor(toast.error('a long answer '.repeat(1000)))).toBeLessThanOrEqual(30_000)
  })

  it('replace an equal message', () => {
    const ids = ['refused', 'other', 'refused'].map((message) => toast.error(message))
    // The third toast has replaced the first and stands at the end, after "other".
    subscribeToasts((toasts) => expect(toasts.map(({ id }) => id)).toEqual(ids.slice(1)))()
    for (const id of ids) toast.dismiss(id)
  })
})
