/*
 * Checks how a title is cut from captured text, and when a selection counts as made by the user.
 * The second test feeds events to one reader, whose memory carries over from step to step, so the
 * order of its steps matters.
 */
import { expect, it } from 'vitest'
import { createSelectionReader, titleFrom } from './selectedText'

it.each([
  ['- [ ] 联系作者王老师', '联系作者王老师'],
  ['  * [x] Call Ann\n- [ ] Write to Ben', 'Call Ann'],
  ['1. [ ] Pack', 'Pack'],
  ['> - milk', 'milk'],
  ['\n## Shopping', 'Shopping'],
  ['- [ ] \nBread', 'Bread'],
  ['-5 °C tonight: cover the roses', '-5 °C tonight: cover the roses'],
  ['3. Mai: Geburtstag', '3. Mai: Geburtstag'],
  ['#garden weed', '#garden weed'],
  ['[1] Smith, 2020', '[1] Smith, 2020'],
])('%j gives the task title %j', (text, title) => {
  expect(titleFrom(text)).toBe(title)
})

it('reads text that the user has selected in a field, but not what a script selects, or a password', () => {
  const read = createSelectionReader()
  const field = document.createElement('input')
  document.body.append(field)
  const selectAll = new KeyboardEvent('keydown', { key: 'a', code: 'KeyA', ctrlKey: true })
  const textAfter = (...events: Event[]) => events.map(read).at(-1)?.text
  field.value = 'Ask Ann'
  field.focus()
  field.select()
  // A bare `mouseup` has `detail` 0 and lies at 0, 0, where `pressed` starts: neither a double
  // click nor a drag.
  expect(textAfter(new Event('focusin'), new Event('select'), new MouseEvent('mouseup'))).toBeUndefined()
  expect(textAfter(selectAll, new KeyboardEvent('keyup'))).toBe('Ask Ann')
  // The reader still counts the selection as the user's, so only `autocomplete` can hide the text
  // now.
  field.autocomplete = 'current-password'
  expect(textAfter(selectAll, new KeyboardEvent('keyup'))).toBeUndefined()
  field.remove()
})
