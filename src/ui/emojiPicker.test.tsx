/*
 * Tests the emoji lists and their search directly, then the placing of the picker as a pure
 * calculation, and last the rendered picker with typing and clicks. The lists are checked by fixed
 * sizes, so adding or removing an emoji means changing the numbers here. Recent emojis go through
 * `localStorage`, which the tests share.
 */
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { changeLanguage } from '@/i18n'
import { Dialog } from './Dialog'
import { EmojiPicker, placePicker } from './EmojiPicker'
import { emojiCategories, knownEmojis, loadRecentEmojis, searchEmojis } from './emojis'

const recentKey = 'sorna.emojiPicker.recent'

beforeEach(() => changeLanguage('en'))
// A picker left mounted would give `getByRole` two text fields in the next test, and it throws on
// more than one match.
afterEach(cleanup)

const found = (query: string) => searchEmojis(query).map(({ emoji }) => emoji)

describe('emojis', () => {
  it('have complete lists', () => {
    const sizes = emojiCategories.map(({ emojis }) => emojis.length)
    // The eight categories have 1680 entries together. 70 of them repeat an emoji of an earlier
    // category, which leaves 1610 known ones.
    expect([...sizes, knownEmojis.length]).toEqual([278, 211, 131, 153, 173, 240, 229, 265, 1610])
  })

  it('combine each flag into one character', () => {
    // A segmenter splits by visible characters unless told otherwise. 8 plain flags and 257
    // regions give 265 only if no flag falls apart into its code points.
    const signs = new Intl.Segmenter().segment(emojiCategories.at(-1)?.emojis.join('') ?? '')
    expect([...signs]).toHaveLength(265)
  })

  it.each([
    ['猫', '🐱 🐼'],
    [' Rocket ', '🚀'],
    ['note', '📓 📔 📒'],
    ['open folder', '📂'],
    ['sun', '☀️'],
    ['🦊', '🦊'],
    ['nothing like it', ''],
  ])('are found by "%s"', (query, expected) => expect(found(query).join(' ')).toBe(expected))

  it('are found by the name of their category', () => {
    expect(found('食物')).toEqual(emojiCategories[2]?.emojis)
    expect(found('food')).toHaveLength(131)
  })

  it('ignore unknown and invalid entries of the recent ones', () => {
    // 7 and 'x' are dropped and the second rocket is merged with the first, so 23 of the 24 places
    // are left for the others.
    localStorage.setItem(recentKey, JSON.stringify(['🚀', 7, 'x', '🚀', ...knownEmojis.slice(0, 30)]))
    expect(loadRecentEmojis()).toEqual(['🚀', ...knownEmojis.slice(0, 23)])
    // The first text makes `JSON.parse` throw; the second one is valid JSON, but not an array.
    for (const broken of ['{', '{"a":1}']) {
      localStorage.setItem(recentKey, broken)
      expect(loadRecentEmojis()).toEqual([])
    }
  })
})

it.each([
  ['at the requested position', { top: 100, left: 50 }, { width: 1000, height: 800 }, { top: 100, left: 50 }],
  ['within the window at a corner', { top: 790, left: 990 }, { width: 1000, height: 800 }, { top: 332, left: 640 }],
  [
    'with a minimum height in a low window',
    { top: 50, left: 50 },
    { width: 1000, height: 200 },
    { top: 8, maxHeight: 220 },
  ],
])('places the picker %s', (_, wanted, view, expected) => {
  // In the low window, the minimum of 220 pixels wins although the window has only 200.
  expect(placePicker(wanted, undefined, view)).toMatchObject(expected)
})

describe('the picker', () => {
  const open = () => {
    // Choice and closing go into one array, so that the tests also check their order.
    const calls: string[] = []
    const onClose = vi.fn(() => calls.push('close'))
    const { unmount } = render(
      <EmojiPicker
        currentIcon="😀"
        position={{ top: 0, left: 0 }}
        onSelect={(emoji) => calls.push(emoji)}
        onClose={onClose}
      />,
    )
    return { calls, unmount }
  }

  it('returns the choice, and opens with the recent ones next time', async () => {
    const first = open()
    // The invalid value that an earlier test leaves under the key counts as no recent emojis.
    expect(screen.getByRole('button', { name: 'Recently used' })).toHaveProperty('disabled', true)
    await userEvent.type(screen.getByRole('textbox'), 'rocket')
    await userEvent.click(await screen.findByRole('button', { name: '🚀' }))
    expect(first.calls).toEqual(['🚀', 'close'])
    first.unmount()
    const second = open()
    expect(screen.getByRole('button', { name: 'Recently used' }).getAttribute('aria-pressed')).toBe('true')
    expect(screen.getByRole('button', { name: '🚀' })).toBeTruthy()
    // 🐱 and 🐼 both match; Enter takes the first.
    await userEvent.type(screen.getByRole('textbox'), '猫{Enter}')
    expect(second.calls).toEqual(['🐱', 'close'])
  })

  it('closes on Escape without its dialog, but not during IME composition', async () => {
    const closeDialog = vi.fn()
    const closePicker = vi.fn()
    render(
      <Dialog open title="Below" onOpenChange={closeDialog}>
        <EmojiPicker currentIcon="" position={{ top: 0, left: 0 }} onSelect={() => {}} onClose={closePicker} />
      </Dialog>,
    )
    const field = screen.getByRole('textbox')
    // Built by hand to set `isComposing`: this Escape belongs to the input method.
    field.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true, cancelable: true }),
    )
    expect([closePicker.mock.calls.length, closeDialog.mock.calls.length]).toEqual([0, 0])
    await userEvent.type(field, '{Escape}')
    expect([closePicker.mock.calls.length, closeDialog.mock.calls.length]).toEqual([1, 0])
  })
})
