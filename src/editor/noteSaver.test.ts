import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import { postBlockPatch } from '@/api/routes/blockPatches'
import { applyMarkdownBlockPatch, computeMarkdownBlockPatch } from '@/content/markdownBlocks'
import { readDraft } from '@/offline/drafts/drafts'
import { cacheNoteContent } from '@/offline/sync/syncEngine'
import { type BlockFormat, NoteSaver, type SaverHost } from './noteSaver'
import type { EditorUpdate } from './saveContract'
import { takeUnsentText } from './unsentText'

vi.mock('@/offline/sync/syncEngine', async (load) => ({
  ...(await load<typeof import('@/offline/sync/syncEngine')>()),
  cacheNoteContent: vi.fn(),
}))

const marked = (...blocks: string[]) => blocks.map((text, index) => `${text} ^blk_00000${index}`).join('\n\n')

const blocks: BlockFormat = {
  editorMode: 'md',
  logTag: '[test]',
  plan: computeMarkdownBlockPatch,
  send: postBlockPatch,
}

/** A test server with one note, and a pane that saves whole notes to it. */
function setUp(content = marked('one', 'two')) {
  const server = { content, version: 1, applied: new Map<string, number>() }
  let active: Note | null = { id: 'n', title: 'T', content, version: 1, contentFormat: 'markdown' } as Note
  const whole: EditorUpdate[] = []
  const statuses: string[] = []
  const saver = new NoteSaver('n')
  const host: SaverHost = {
    onUpdate: async (update) => {
      whole.push(update)
    },
    getActiveNote: () => active,
    blocks,
    savesBlocks: true,
    actions: {
      setActiveNote: (note) => {
        active = note
        if (note) saver.onNoteShown(note)
        return undefined as never
      },
      updateNoteInList: vi.fn(),
      updateNoteTab: vi.fn(),
      setSyncStatus: (status) => statuses.push(status) as never,
      setLastSynced: vi.fn(),
    },
  }
  saver.onNoteShown(active)
  const detach = saver.attach(host)
  const answer = async (_: unknown, init?: RequestInit) => {
    const { operationId, operations, expectedNoteVersion } = JSON.parse(String(init?.body))
    if (!server.applied.has(operationId)) {
      if (expectedNoteVersion !== server.version) {
        return new Response(JSON.stringify({ error: 'stale', code: 'VERSION_CONFLICT' }), { status: 409 })
      }
      server.content = applyMarkdownBlockPatch(server.content, operations).content
      server.version += 1
      server.applied.set(operationId, server.version)
    }
    const { content, version } = server
    return new Response(JSON.stringify({ title: 'T', content, contentText: '', version, updatedAt: 'now' }))
  }
  const fetch = vi.spyOn(window, 'fetch').mockImplementation(answer)
  const save = (text: string, title = 'T') => saver.save({ title, content: text, contentText: text, _noteId: 'n' })
  const leave = () => {
    active = { ...(active as Note), id: 'other' }
    detach()
  }
  return { server, saver, host, whole, statuses, fetch, answer, save, leave, getActive: () => active }
}

beforeEach(() => localStorage.clear())
afterEach(() => vi.restoreAllMocks())

describe('saving a note by blocks', () => {
  it('sends changed blocks and shows the saved note', async () => {
    const { server, whole, save, getActive, statuses } = setUp()
    expect(await save(marked('one!', 'two'))).toBe(true)
    expect(server.content).toBe(marked('one!', 'two'))
    expect(whole).toEqual([])
    expect(getActive()?.version).toBe(2)
    expect(statuses).toEqual(['saving', 'saved'])
  })

  it('merges updates made during a patch request, and a title update does not replace waiting text', async () => {
    const { server, whole, saver, save } = setUp()
    const first = save(marked('one!', 'two'))
    void save(marked('one!', 'two!'))
    const last = saver.save({ title: 'New', _noteId: 'n' })
    await Promise.all([first, last])
    expect(server.content).toBe(marked('one!', 'two'))
    expect(whole).toEqual([expect.objectContaining({ title: 'New', content: marked('one!', 'two!') })])
  })

  it('passes remaining text to the pane when the note is closed during a request', async () => {
    const { whole, save, leave, getActive } = setUp()
    const first = save(marked('one!', 'two'))
    const rest = save(marked('one!', 'two!'))
    leave()
    await Promise.all([first, rest])
    expect(whole.map(({ content }) => content)).toEqual([marked('one!', 'two!')])
    expect(getActive()?.id).toBe('other')
    // A reopened note is read from the local cache first.
    expect(cacheNoteContent).toHaveBeenLastCalledWith(
      expect.objectContaining({ id: 'n', version: 2, content: marked('one!', 'two') }),
    )
  })

  it('passes all unconfirmed text to the pane that reopens the note, and sends none of it twice', async () => {
    const { server, whole, save, leave } = setUp()
    const saves = [save(marked('one!', 'two')), save(marked('one!', 'two!'))]
    leave()
    expect(takeUnsentText('n')).toMatchObject({ title: 'T', content: marked('one!', 'two!'), baseVersion: 1 })
    expect(await Promise.all(saves)).toEqual([false, false])
    await vi.waitFor(() => expect(server.version).toBe(2))
    await new Promise((resolve) => setTimeout(resolve))
    expect([whole, takeUnsentText('n')]).toEqual([[], null])
  })

  it('sends no patch while the whole note is being saved', async () => {
    const { whole, fetch, save } = setUp()
    const plain = save('no markers')
    await Promise.all([plain, save(marked('one!', 'two'))])
    expect(whole).toHaveLength(2)
    expect(fetch).not.toHaveBeenCalled()
  })

  it('passes the text to the pane at once when the server is unreachable', async () => {
    const { whole, fetch, save } = setUp()
    fetch.mockRejectedValue(new TypeError('Failed to fetch'))
    expect(await save(marked('one!', 'two'))).toBe(true)
    expect(fetch).toHaveBeenCalledTimes(2)
    expect(whole).toHaveLength(1)
  })

  it('keeps refused text as an unsaved draft until it is flushed', async () => {
    const { saver, fetch, whole, save, statuses } = setUp()
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    fetch.mockResolvedValue(new Response(JSON.stringify({ error: 'broken', code: 'INTERNAL' }), { status: 500 }))
    expect(await save(marked('one!', 'two'))).toBe(false)
    expect(statuses.at(-1)).toBe('error')
    expect(readDraft('n')?.content).toBe(marked('one!', 'two'))
    expect(whole).toEqual([])
    saver.flush()
    expect(whole[0]?.content).toBe(marked('one!', 'two'))
  })

  it('passes conflicts to the pane, and sends no patches until the pane has saved everything', async () => {
    const { server, host, whole, fetch, save } = setUp()
    server.version = 7
    const { onUpdate } = host
    host.onUpdate = async (update) => {
      await onUpdate(update)
      return false
    }
    expect(await save(marked('one!', 'two'))).toBe(false)
    host.onUpdate = onUpdate
    expect(await save(marked('one!', 'two!'))).toBe(true)
    expect(whole).toHaveLength(2)
    expect(fetch).toHaveBeenCalledOnce()
    server.version = 1
    await save(marked('one', 'two!'))
    expect(whole).toHaveLength(2)
  })

  it('repeats an unconfirmed request before sending newer text', async () => {
    const { server, whole, fetch, answer, save } = setUp()
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const lost = async (...request: Parameters<typeof answer>) => {
      await answer(...request)
      throw new DOMException('late', 'AbortError')
    }
    fetch.mockImplementationOnce(lost).mockImplementationOnce(lost)
    expect(await save(marked('one!', 'two'))).toBe(false)
    expect(await save(marked('one!', 'two!'))).toBe(true)
    expect(server.content).toBe(marked('one!', 'two!'))
    expect(server.version).toBe(3)
    expect(whole).toEqual([])
  })

  it('sends the rest of a text whose merge base the server never had', async () => {
    const { server, save, getActive } = setUp()
    server.content = marked('one', 'older')
    expect(await save(marked('one!', 'two'))).toBe(true)
    expect(server.content).toBe(marked('one!', 'two'))
    expect(getActive()?.content).toBe(marked('one!', 'two'))
  })
})
