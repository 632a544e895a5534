import { afterEach, describe, expect, it, vi } from 'vitest'
import * as Y from 'yjs'
import { api } from '@/api'
import { base64ToBytes, bytesToBase64 } from '@/api/realtime'
import type { Note } from '@/api/records'
import { ApiError } from '@/api/request'
import { assembleWindowedDocument, buildSubdocumentSections, rootGuidOf } from '@/content/sections'
import type { EditorUpdate } from '../saveContract'
import { doc, p } from '../testEditor'
import { WindowedNote } from './windowedNote'

const heading = (text: string) => ({ ...p(text, { blockId: `blk_${text}`, level: 2 }), type: 'heading' })
const content = JSON.stringify(doc(p('one', { blockId: 'blk_one' }), heading('two'), p('three'), heading('four')))

/** A note of three sections, and a server that keeps them. */
async function setUp() {
  const note = { id: 'n', title: 'T', content, version: 1 } as Note
  const sections = buildSubdocumentSections(note.id, content) ?? []
  const docs = new Map(
    sections.map((section) => {
      const stored = new Y.Doc({ guid: section.guid })
      stored.getText('content').insert(0, section.content)
      return [section.id, stored]
    }),
  )
  const read = () => assembleWindowedDocument([...docs.values()].map((one) => one.getText('content').toString()))
  const versions = { generation: 5, structureVersion: 1 }
  vi.spyOn(api, 'getYjsSubdocumentManifest').mockResolvedValue({ rootGuid: rootGuidOf('n'), ...versions, sections })
  vi.spyOn(api, 'getYjsSubdocumentState').mockImplementation(async (_, id) => {
    const stored = docs.get(id) as Y.Doc
    return { guid: stored.guid, stateBase64: bytesToBase64(Y.encodeStateAsUpdate(stored)) }
  })
  const take = async (_: string, id: string, update: string) => {
    Y.applyUpdate(docs.get(id) as Y.Doc, base64ToBytes(update))
    return { version: 2, content: read() ?? '', contentText: '', ...versions }
  }
  const send = vi.spyOn(api, 'applyYjsSubdocumentUpdate').mockImplementation(take)
  const whole: EditorUpdate[] = []
  const host = {
    ...{ getNote: () => note, saveTitle: vi.fn(), onHeadings: vi.fn(), onFallback: vi.fn() },
    ...{ kept: vi.fn(), arrived: vi.fn(), delayed: vi.fn() },
    saveWhole: async (update: EditorUpdate) => whole.push(update) > 0,
  }
  const windowed = new WindowedNote(sections, host)
  await windowed.start()
  for (const { id } of sections) await windowed.show(id)
  const write = (index: number, from: string, to: string) => {
    const { id } = sections[index] as { id: string }
    return windowed.edit(id, { title: 'T', content: windowed.textOf(id).replace(`"${from}"`, `"${to}"`), _noteId: 'n' })
  }
  return { windowed, host, send, take, write, read, whole, sections }
}

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

describe('a note in sections', () => {
  it('sends the stretch that changed, and what waited for the line as one change', async () => {
    vi.useFakeTimers()
    const { send, take, write, read, host, windowed } = await setUp()
    expect(await write(1, 'three', 'three!')).toBe(true)
    expect(read()).toBe(content.replace('"three"', '"three!"'))
    expect(host.arrived).toHaveBeenCalledWith(expect.objectContaining({ version: 2 }), read())
    expect(base64ToBytes(send.mock.calls[0]?.[2] ?? '').length).toBeLessThan(60)

    send.mockRejectedValue(new TypeError('Failed to fetch'))
    expect(await write(1, 'three!', 'three!!')).toBe(false)
    expect(await write(1, 'three!!', 'three!!!')).toBe(false)
    expect(host.delayed).toHaveBeenCalled()
    expect(host.kept.mock.lastCall?.[0].content).toContain('three!!!')
    send.mockClear().mockImplementation(take)
    await vi.advanceTimersByTimeAsync(10_000)
    expect(send).toHaveBeenCalledOnce()
    expect(read()).toContain('"three!!!"')
    expect(windowed.hasUnsent).toBe(false)
  })

  it('goes into one editor with every word when the note has moved on', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const { send, write, host, whole } = await setUp()
    send.mockRejectedValue(new ApiError('moved on', { status: 409, code: 'SUBDOCUMENT_GENERATION_CONFLICT' }))
    await write(0, 'one', 'one!')
    expect(host.onFallback).toHaveBeenCalledWith('subdocument-generation-conflict')
    expect(whole).toEqual([expect.objectContaining({ content: content.replace('"one"', '"one!"') })])
  })

  it('leaves nothing behind when the note is left without a line', async () => {
    const { send, write, whole, windowed } = await setUp()
    send.mockRejectedValue(new TypeError('Failed to fetch'))
    void write(0, 'one', 'one!')
    await windowed.stop()
    expect(whole).toEqual([expect.objectContaining({ content: content.replace('"one"', '"one!"') })])
  })

  it('has one outline', async () => {
    const { host, windowed, write, sections } = await setUp()
    await write(2, 'four', 'five')
    await write(1, 'three', 'three!')
    const headings = host.onHeadings.mock.lastCall?.[0] as { text: string; pos: number }[]
    expect(headings.map(({ text, pos }) => [text, pos])).toEqual([
      ['two', 0],
      ['five', 1],
    ])
    const scrollTo = vi.fn()
    expect(windowed.goToHeading(1)).toBe(sections[2]?.id)
    windowed.setScroller(sections[2]?.id ?? '', scrollTo)
    expect(scrollTo).toHaveBeenCalledWith(0)
  })
})
