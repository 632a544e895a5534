/*
 * Checks how a form is merged with stored values that others have changed meanwhile: edits win
 * after a reload, stored values after a conflict.
 */
import { expect, it } from 'vitest'
import { mergePreferringOurs, mergePreferringTheirs } from './mergeableForm'

const opened = { mode: 'link', secret: '', expiry: '', most: '' }
const typed = { mode: 'public', secret: '', expiry: '', most: '5' }
const theirs = { mode: 'password', secret: '', expiry: 'tomorrow', most: '' }
const groups = [['mode', 'secret']] as const

it('shows what others have changed, and forgets neither what was typed nor what its writer had seen', () => {
  const loaded = mergePreferringOurs({ form: typed, filled: opened }, theirs, groups)
  // Sent like this, it is still a change of "link".
  expect(loaded).toEqual({
    form: { mode: 'public', secret: '', expiry: 'tomorrow', most: '5' },
    filled: { mode: 'link', secret: '', expiry: 'tomorrow', most: '' },
  })
  // Others changed the mode, so it comes from them together with its secret; `most` is untouched
  // by them and keeps the typed 5.
  const refused = mergePreferringTheirs(loaded, theirs, groups)
  expect(refused).toEqual({ form: { ...theirs, most: '5' }, filled: theirs })
})

it('takes what belongs together from one of them', () => {
  // Only the stored mode changes, yet "tulip" must go too, since both are one group.
  const form = { ...opened, mode: 'password', secret: 'tulip' }
  expect(mergePreferringTheirs({ form, filled: opened }, { ...opened, mode: 'public' }, groups).form).toEqual({
    ...opened,
    mode: 'public',
  })
})
