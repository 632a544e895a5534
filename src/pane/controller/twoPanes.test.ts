/*
 * Draws 40 steps per seed that type into either pane, open, swap and close notes, and cut the
 * connection, and records each typed word. Afterwards both panes are closed, which makes their
 * editors submit what is left, and syncing repeats until the server's texts contain all recorded
 * words. The steps share one page, one `pane` object and one server, so each starts from whatever
 * state the previous one left.
 */
import { act, cleanup } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import { closeAllPages, openPage, signIn, TestServer } from '@/offline/testBench'

/*
 * Two notes side by side are edited while they swap panes, other notes are opened and the server fails at times. In the
 * end, every word is on the server.
 */

let server: TestServer

beforeEach(() => {
  server = new TestServer()
  signIn('u1')
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  cleanup()
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

/**
 * Returns whole numbers from 0 to `sides - 1`. `>>> 0` makes the mixed value unsigned, as a
 * negative one would give a negative remainder and thus an index outside the arrays.
 */
function dice(seed: number) {
  let state = seed * 2654435761
  return (sides: number) => {
    state = Math.imul(state ^ (state >>> 15), 2246822519) + 0x9e3779b9
    return ((state ^ (state >>> 13)) >>> 0) % sides
  }
}

const ids = ['n1', 'n2', 'n3']

it.each([2, 4, 7, 11])(
  'saves every word under random failures (seed %i)',
  async (seed) => {
    const roll = dice(seed)
    for (const id of ids) server.add({ id, content: id, contentFormat: 'tiptap-json' })
    const page = await openPage()
    const { openPane } = await import('./testPane')
    const { settleAll: flushAllEdits } = await import('.')
    const { openNote } = await import('@/notes/commands/openNote')
    const pane = await openPane(await page.api.getNote('n1'))
    const log: string[] = []
    const words: string[] = []
    const read = (id: string) => page.api.getNote(id).catch(() => null)
    // Delays a request by 0 to 3 ms. The delays draw from the same `roll` as the steps, so the
    // number and timing of requests also influence which steps follow.
    server.beforeRequest = async () => {
      await new Promise((resolve) => setTimeout(resolve, roll(4)))
      return undefined
    }

    const write = async (isBeside: boolean) => {
      const { editor, controller } = isBeside ? pane.sidePane : pane
      // `pane.sidePane` keeps its last editor after closing, so the state decides whether the pane
      // is there. Before the first opening `editor` is undefined, and the check below stops before
      // it reads `controller`.
      const isThere = isBeside
        ? pane.state.editorSplit?.note && pane.state.editorSplit.noteId !== pane.state.activeNote?.id
        : pane.state.activeNote
      if (!isThere || !editor || !controller.isEditable) return
      // The dot keeps words apart in the substring search at the end: `w1.` is not found in
      // `w12.`, but `w1` would be.
      const word = `w${words.length}.`
      words.push(word)
      log.push(`${isBeside ? 'beside' : 'main'} ${controller.note?.id} ${word}`)
      editor.type(`${editor.content} ${word}`)
      // Half of the words stay pending, so that later steps meet an editor with unsent text.
      if (roll(2)) void editor.pause()
      await act(async () => {})
    }
    const loader = {
      cancelNoteLoad() {},
      retryNoteLoad: () => null,
      async loadNote({ request, onSuccess }: { request(): Promise<Note>; onSuccess(note: Note): void }) {
        // A failed load leaves the current note open.
        const note = await request().catch(() => null)
        if (note) onSuccess(note)
      },
    }
    const context = { app: pane.actions, getState: () => pane.state, loader: loader as never, hasTabs: () => false }
    // Typing fills four of the eleven entries, two for each pane.
    const steps: (() => Promise<unknown>)[] = [
      () => write(false),
      () => write(true),
      () => write(false),
      () => write(true),
      async () => {
        const id = ids[roll(3)] as string
        log.push(`open ${id}`)
        await act(async () => openNote(context, id))
        await pane.settled()
      },
      async () => {
        const id = ids[roll(3)] as string
        // Undefined means the note is already open in the main pane and needs no read; null means
        // that the read failed, which ends the step.
        const note = id === pane.state.activeNote?.id ? undefined : await read(id)
        if (note === null) return
        log.push(`beside ${id}`)
        await act(async () => pane.actions.splitEditor({ noteId: id, direction: 'right', ...(note && { note }) }))
      },
      async () => {
        const { activeNote, editorSplit } = pane.state
        if (!activeNote || !editorSplit?.note || editorSplit.noteId === activeNote.id) return
        log.push('swap')
        // The other swaps happen with text that may still be unsent.
        if (roll(2)) await act(flushAllEdits)
        window.dispatchEvent(new CustomEvent('sorna:before-note-switch'))
        await act(async () => {
          // Read again, because the notes taken above may be outdated after the flush.
          const { activeNote: left, editorSplit: right } = pane.state
          pane.actions.setActiveNote(right!.note!)
          pane.actions.splitEditor({ noteId: left!.id, direction: 'right', note: left! })
        })
      },
      async () => {
        log.push('close')
        await act(async () => pane.actions.closeEditorSplit())
      },
      async () => {
        server.isDown = !server.isDown
        log.push(server.isDown ? 'down' : 'up')
        if (!server.isDown) window.dispatchEvent(new Event('online'))
      },
      async () => {
        log.push('sync')
        await page.syncNow().catch(() => {})
      },
      () => pane.settled(),
    ]
    for (let step = 0; step < 40; step += 1) await steps[roll(steps.length)]?.()

    server.isDown = false
    // Unmounting the editors submits their pending text, so this has to follow the server's
    // return.
    await act(async () => pane.actions.closeEditorSplit())
    await pane.open(null)
    const missing = () => {
      const text = server.texts().join(' ')
      return words.filter((word) => !text.includes(word))
    }
    // A failed sync or a missing word throws, and `waitFor` then tries again for up to 8 seconds.
    await vi.waitFor(async () => {
      await page.syncNow()
      await pane.settled()
      expect(missing(), log.join('\n')).toEqual([])
    }, 8000)
  },
  30_000,
)
