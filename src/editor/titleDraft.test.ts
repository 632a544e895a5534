/*
 * Checks which title and merge base a TitleDraft hands over after a remote change, and when an
 * empty title counts.
 */
import { expect, it } from 'vitest'
import { createTitleHandle, TitleDraft, titleDraftField } from './titleDraft'

// "Ann" was typed here and added remotely. Continued to "Anna" it is a different word, so the base
// goes back to "Plan"; followed by " and Bob" it stays shared, and the base is "Plan Ann".
it.each([
  ['Plan Ann', 'a', { title: 'Plan Anna', _baseTitle: 'Plan' }],
  ['Plan Ann', ' and Bob', { title: 'Plan Ann and Bob', _baseTitle: 'Plan Ann' }],
  ['Plan Ann', '', null],
])('merges the remote title "%s" with the same typed title, continued with "%s"', (others, more, handedOver) => {
  let text = 'Plan Ann'
  const write = (title: string) => {
    text = title
  }
  const title = new TitleDraft({ read: () => text, write, isComposing: () => false }, 'Plan')
  title.applyNoteTitle(others)
  text += more
  expect(title.takeChange()).toEqual(handedOver)
})

it('a title of spaces counts as empty', () => {
  const handle = createTitleHandle()
  handle.input.current = document.createElement('textarea')
  handle.input.current.value = '  '
  const title = new TitleDraft(titleDraftField(handle), 'Plan')
  expect(title.takeChange()).toBeNull()
  expect(title.takeChange({ isLeft: true })).toEqual({ title: '', _baseTitle: 'Plan' })
})
