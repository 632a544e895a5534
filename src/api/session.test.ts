/*
 * Checks which workspace a window gets, with local storage shared between simulated windows and
 * session storage kept apart. The cases cover new windows, a change of user, a lone shared key and
 * a temporary override.
 */
import { expect, it } from 'vitest'
import {
  clearCurrentWorkspace,
  getCurrentWorkspace,
  personalWorkspace,
  runInWorkspace,
  setCurrentWorkspace,
  tokenKey,
} from './session'

/**
 * Only the middle part is decoded, so the head and signature can be any text.
 */
const signIn = (userId: string) => localStorage.setItem(tokenKey, `head.${btoa(JSON.stringify({ userId }))}.sign`)

/** Simulates windows of one browser: they share local storage, but not session storage. */
function windows() {
  const stored: Record<string, Record<string, string>> = {}
  let open = ''
  return (name: string) => {
    // Saves the window being left before clearing, since the next one must start with only its own
    // entries.
    stored[open] = { ...sessionStorage }
    sessionStorage.clear()
    for (const [key, value] of Object.entries(stored[name] ?? {})) sessionStorage.setItem(key, value)
    open = name
  }
}

it('keeps a workspace per window, and opens new windows in the last chosen one', () => {
  signIn('ada')
  const goTo = windows()
  goTo('first')
  expect(getCurrentWorkspace()).toBe(personalWorkspace)
  goTo('second')
  setCurrentWorkspace('team')
  goTo('first')
  expect(getCurrentWorkspace()).toBe(personalWorkspace)
  goTo('third')
  expect(getCurrentWorkspace()).toBe('team')
  goTo('first')
  setCurrentWorkspace('other')
  // The third window stored 'team' when it first read it, so the later choice of 'other' doesn't
  // reach it.
  goTo('third')
  expect(getCurrentWorkspace()).toBe('team')
})

it('keeps the workspace only for the user who chose it', () => {
  signIn('ada')
  setCurrentWorkspace('team')
  localStorage.removeItem(tokenKey)
  expect(getCurrentWorkspace(), 'for unsent text').toBe('team')
  signIn('ben')
  expect(getCurrentWorkspace()).toBe(personalWorkspace)
  // Ben's read has replaced the window's choice, so Ada's 'team' now comes from local storage.
  signIn('ada')
  expect(getCurrentWorkspace()).toBe('team')
  clearCurrentWorkspace()
  expect(getCurrentWorkspace()).toBe(personalWorkspace)
})

it('reads the workspace stored by an older version', () => {
  localStorage.setItem('sorna-current-workspace', 'team')
  signIn('ada')
  expect(getCurrentWorkspace()).toBe('team')
})

it('uses the given workspace within runInWorkspace only', () => {
  setCurrentWorkspace('team')
  expect(runInWorkspace('personal', getCurrentWorkspace)).toBe('personal')
  expect(getCurrentWorkspace()).toBe('team')
})
