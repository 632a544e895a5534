/*
 * Checks both merges on one form that the user and somebody else have edited since it was opened,
 * first after a reload and then after a refused save.
 */
import { expect, it } from 'vitest'
import { mergePreferringOurs, mergePreferringTheirs } from './mergeableForm'

const opened = { mode: 'link', secret: '', expiry: '', most: '' }
const typed = { mode: 'public', secret: '', expiry: '', most: '5' }
const theirs = { mode: 'password', secret: '', expiry: 'tomorrow', most: '' }
/**
 * A changed `mode` takes `secret` along, and the reverse.
 */
const groups = [['mode', 'secret']] as const

it('shows changes of others, and keeps the user’s edits with their merge base', () => {
  const loaded = mergePreferringOurs({ form: typed, mergeBase: opened }, theirs, groups)
  // The merge base still says "link", so the server sees the conflict.
  expect(loaded).toEqual({
    form: { mode: 'public', secret: '', expiry: 'tomorrow', most: '5' },
    mergeBase: { mode: 'link', secret: '', expiry: 'tomorrow', most: '' },
  })
  // `mode` differs between merge base and stored values, so theirs wins. They never touched
  // `most`, so the user's 5 stays.
  const refused = mergePreferringTheirs(loaded, theirs, groups)
  expect(refused).toEqual({ form: { ...theirs, most: '5' }, mergeBase: theirs })
})

it('takes grouped fields from the same side', () => {
  // Others changed `mode` only, yet "tulip" must go too, as it belongs to the discarded mode.
  const form = { ...opened, mode: 'password', secret: 'tulip' }
  expect(mergePreferringTheirs({ form, mergeBase: opened }, { ...opened, mode: 'public' }, groups).form).toEqual({
    ...opened,
    mode: 'public',
  })
})
