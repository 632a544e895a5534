/*
 * Checks replayBufferedTyping on small notes in both formats. Carets are given as the letters
 * before them, so the same position can be found with or without Markdown's markup. Further cases
 * pass a triedVersion, to tell typing that has already arrived from typing that only looks like
 * it.
 */
import { expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { replayBufferedTyping } from './deliverBufferedTyping'
import type { Caret } from './readCaret'

const text = (text: string, bold = false) => ({
  type: 'text',
  text,
  ...(bold && { marks: [{ type: 'bold' }] }),
})
/**
 * Markdown has no text alignment, so this attribute shows whether the rest of the document
 * survives the detour through Markdown.
 */
const line = (...content: object[]) => ({ type: 'paragraph', attrs: { textAlign: 'right' }, content })
const write = (...content: object[]) => JSON.stringify({ type: 'doc', content })

const markdown = { version: 1, title: 'Name', content: '**one** two\n\n- three', contentFormat: 'markdown' } as Note
const richText = {
  ...markdown,
  content: write(line(text('one', true), text(' two'))),
  contentFormat: 'tiptap-json',
} as Note
/**
 * Letters leave out spaces and markup: "onet" with 4 letters is the place after the t of "two" in
 * "**one** two".
 */
const behind = (letters: string, count: number): Caret => ({
  letters,
  count,
  isAtStart: false,
  newLineIn: null,
  gap: '',
  isBeforeSpace: false,
})

it.each([
  ['in a word', behind('onet', 4), 'X', '**one** tXwo\n\n- three'],
  ['with Backspace and Enter', behind('onetwothree', 11), '\b\b\nX', '**one** two\n\n- thr\n- X'],
  ['in the title, and from there in the text', { value: 'Name', at: 2 }, 'X\nY', 'Y**one** two\n\n- three'],
] as const)('inserts buffered typing into Markdown %s', (_, caret, typed, content) => {
  const changed = replayBufferedTyping(markdown, { noteId: 'n1', caret, typed })
  expect(changed?.content).toBe(content)
  // For a caret in the text, the change must not contain a title at all.
  expect(changed?.title).toBe('value' in caret ? 'NaXme' : undefined)
})

it('inserts buffered typing into rich text once, even after a lost response, and changes nothing else', () => {
  const keys = { noteId: 'n1', caret: behind('one', 3), typed: ' and' }
  const changed = replayBufferedTyping(richText, keys)
  const { content } = JSON.parse(changed?.content ?? '')
  expect(content).toHaveLength(1)
  expect(content[0].attrs.textAlign).toBe('right')
  // The marks can split the line into several text nodes, so only the joined text is compared.
  expect(content[0].content.map(({ text }: { text: string }) => text).join('')).toBe('one and two')
  // A second replay would put " and" next to the one already there. The version has moved from 1
  // to 2, so this counts as delivered.
  expect(replayBufferedTyping({ ...richText, ...changed, version: 2 }, { ...keys, triedVersion: 1 })).toBeNull()
})

it.each([
  ['arrived, and the text already contains it twice', 'feed on', 2, 'feed one'],
  ['never arrived, and repeats the letter before it', 'fre', 1, 'free'],
])('keeps a typed letter whose request %s', (_, content, version, expected) => {
  // Version 2 differs from the tried version, but "feed" had its double e before. Version 1 means
  // that the earlier request changed nothing, so the new double e in "free" is kept.
  const keys = { noteId: 'n1', caret: behind(content.replace(' ', ''), content.length), typed: 'e', triedVersion: 1 }
  expect(replayBufferedTyping({ ...markdown, content, version }, keys)?.content).toBe(expected)
})
