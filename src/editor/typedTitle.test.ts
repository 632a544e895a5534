/*
 * Checks the title and merge base that are handed over when the same word was typed here and by
 * others.
 */
import { expect, it } from 'vitest'
import { TypedTitle } from './typedTitle'

// Typing on to "Anna" keeps "Plan" as the base, a further word moves it to "Plan Ann", and no
// typing gives null.
it.each([
  ['Plan Ann', 'a', { title: 'Plan Anna', _baseTitle: 'Plan' }],
  ['Plan Ann', ' and Bob', { title: 'Plan Ann and Bob', _baseTitle: 'Plan Ann' }],
  ['Plan Ann', '', null],
])('while somebody types, others name the note "%s", too; typed on with "%s"', (others, more, handedOver) => {
  let text = 'Plan Ann'
  const write = (title: string) => {
    text = title
  }
  const title = new TypedTitle({ read: () => text, write, isComposing: () => false }, 'Plan')
  title.noteChanged(others)
  text += more
  expect(title.takeTyped()).toEqual(handedOver)
})
