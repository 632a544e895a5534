/*
 * Runs `WindowedNote` on five blocks that split into three sections, with a host that records
 * calls. `write` stands for a section's editor saving, `change` for a remote version arriving, and
 * `texts` reads what each section then holds. No editor is mounted, so the text comes from the
 * sections' own stored content.
 */
import { describe, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import type { EditorUpdate } from '../saveContract'
import { doc, p } from '../testEditor'
import { splitIntoSections, WindowedNote } from './windowedNote'

const heading = (text: string) => ({ ...p(text, { blockId: `blk_${text}`, level: 2 }), type: 'heading' })
/**
 * A separate `id` lets a test change a block's text while keeping the id that ties it to its
 * section.
 */
const line = (text: string, id = text) => p(text, { blockId: `blk_${id}` })
const blocks = [line('one'), heading('two'), line('three'), heading('four'), line('five')]

/** A note of three sections. */
function setUp() {
  let note = { id: 'n', title: 'T', content: JSON.stringify(doc(...blocks)), version: 1 } as Note
  const sections = splitIntoSections(note) ?? []
  const saved: EditorUpdate[] = []
  const host = {
    getNote: () => note,
    onHeadings: vi.fn(),
    onFallback: vi.fn(),
    saveDraft: vi.fn(),
    save: (update: EditorUpdate) => void saved.push(update),
  }
  const windowed = new WindowedNote(sections, host, note.content)
  // The first headings are read on a timer, which can't fire during a synchronous test, so the
  // outline knows just the sections that were updated since.
  windowed.start()
  // The default is evaluated at each call, so it follows the version that `change` raises.
  const write = (index: number, from: string, to: string, _baseVersion = note.version) => {
    const { id } = sections[index] as { id: string }
    const content = windowed.contentOf(id).replace(`"${from}"`, `"${to}"`)
    return windowed.saveSection(id, { title: 'T', content, contentText: to, _noteId: 'n', _baseVersion })
  }
  const change = (...next: object[]) => {
    note = { ...note, content: JSON.stringify(doc(...(next as typeof blocks))), version: note.version + 1 }
    windowed.applyNote(note)
  }
  const texts = () =>
    sections.map(({ id }) =>
      windowed
        .contentOf(id)
        .match(/(?<="text":")[^"]+/g)
        ?.join(' '),
    )
  return { windowed, host, write, change, texts, saved, sections }
}

describe('a note in sections', () => {
  it('is saved as one text', () => {
    const { write, saved } = setUp()
    write(1, 'three', 'three!')
    expect(saved).toEqual([
      expect.objectContaining({
        content: JSON.stringify(doc(...blocks)).replace('"three"', '"three!"'),
        _baseVersion: 1,
      }),
    ])
  })

  // The sections start as one | two three | four five. With `one` moved to the end, the other four
  // blocks keep their order and the sections start at 0, 0 and 2: the first is empty, and the last
  // takes `one` along.
  it.each([
    [
      'a word',
      [line('one'), heading('two'), line('THREE', 'three'), ...blocks.slice(3)],
      ['one', 'two THREE', 'four five'],
    ],
    ['a new heading', [line('one'), heading('new'), ...blocks.slice(1)], ['one new', 'two three', 'four five']],
    ['a block moved to the end', [...blocks.slice(1), line('one')], ['', 'two three', 'four five one']],
    ['a deleted section', [line('one'), heading('four'), line('five')], ['one', '', 'four five']],
  ])('applies a remote change to the right section: %s', (_, next, expected) => {
    const { change, texts } = setUp()
    change(...next)
    expect(texts().map((text) => text ?? '')).toEqual(expected)
  })

  it('shows changes made before a section had an editor', () => {
    const { host, sections, texts } = setUp()
    const [before, now] = [doc(...blocks), doc(line('one, mine'), ...blocks.slice(1))].map((one) => JSON.stringify(one))
    const note = { ...host.getNote(), content: now! }
    // The host already has `now`, but the sections were split from `before`. Passing the old text
    // makes `applyNote` see a difference and distribute it.
    const late = new WindowedNote(sections, { ...host, getNote: () => note }, before!)
    late.applyNote(note)
    expect(texts()[0]).toBe('one, mine')
  })

  it('reports the older base version while one editor lacks remote changes', () => {
    const { change, write, saved } = setUp()
    change(line('one'), heading('two'), line('THREE', 'three'), ...blocks.slice(3))
    // The remote change made the note version 2, but this editor still builds on 1. The lowest
    // base wins, so the next write, based on 2, also reports 1. Version 3 then clears the old
    // base.
    write(1, 'THREE', 'mine', 1)
    write(2, 'five', 'five!')
    expect(saved.map(({ _baseVersion }) => _baseVersion)).toEqual([1, 1])
    change(...blocks)
    write(2, 'five', 'five!')
    expect(saved.at(-1)?._baseVersion).toBe(3)
  })

  it('has one outline', () => {
    const { host, windowed, write, sections } = setUp()
    // The last section is written first, to show that the outline follows section order and not
    // update order.
    write(2, 'four', 'five')
    write(1, 'three', 'three!')
    const headings = host.onHeadings.mock.lastCall?.[0] as { text: string; pos: number }[]
    expect(headings.map(({ text, pos }) => [text, pos])).toEqual([
      ['two', 0],
      ['five', 1],
    ])
    const scrollTo = vi.fn()
    // Without a scroller the heading stays pending, and `setScroller` then delivers its position
    // within the section: 0, not the combined 1.
    expect(windowed.goToHeading(1)).toBe(sections[2]?.id)
    windowed.setScroller(sections[2]?.id ?? '', scrollTo)
    expect(scrollTo).toHaveBeenCalledWith(0)
  })
})
