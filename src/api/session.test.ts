import { expect, it } from 'vitest'
import {
  clearCurrentWorkspace,
  getCurrentWorkspace,
  personalWorkspace,
  runInWorkspace,
  setCurrentWorkspace,
  tokenKey,
} from './session'

const signIn = (userId: string) => localStorage.setItem(tokenKey, `head.${btoa(JSON.stringify({ userId }))}.sign`)

/** Windows of one browser share local storage; each has a session storage of its own. */
function windows() {
  const stored: Record<string, Record<string, string>> = {}
  let open = ''
  return (name: string) => {
    stored[open] = { ...sessionStorage }
    sessionStorage.clear()
    for (const [key, value] of Object.entries(stored[name] ?? {})) sessionStorage.setItem(key, value)
    open = name
  }
}

it('gives each window its own space, and new ones that of the last switch', () => {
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
  goTo('third')
  expect(getCurrentWorkspace()).toBe('team')
})

it('keeps a space for the account that chose it', () => {
  signIn('ada')
  setCurrentWorkspace('team')
  localStorage.removeItem(tokenKey)
  expect(getCurrentWorkspace(), 'for words still on their way').toBe('team')
  signIn('ben')
  expect(getCurrentWorkspace()).toBe(personalWorkspace)
  signIn('ada')
  expect(getCurrentWorkspace()).toBe('team')
  clearCurrentWorkspace()
  expect(getCurrentWorkspace()).toBe(personalWorkspace)
})

it('begins where an older page of the same browser was', () => {
  localStorage.setItem('sorna-current-workspace', 'team')
  signIn('ada')
  expect(getCurrentWorkspace()).toBe('team')
})

it('asks in the space in which something was begun', () => {
  setCurrentWorkspace('team')
  expect(runInWorkspace('personal', getCurrentWorkspace)).toBe('personal')
  expect(getCurrentWorkspace()).toBe('team')
})
