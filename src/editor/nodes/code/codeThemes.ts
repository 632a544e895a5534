import { useSyncExternalStore } from 'react'
import type { UserPreferences } from '@/api/records'
import { announce, on } from '@/lib/events'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

type CodeBlockTheme = UserPreferences['codeBlockTheme']

/** The themes with the colours of their swatches. All other colours are defined in codeThemes.css. */
export const CODE_BLOCK_THEMES: readonly { id: CodeBlockTheme; label: string; background: string; accent: string }[] = [
  { id: 'github-dark', label: 'GitHub Dark', background: '#0d1117', accent: '#ff7b72' },
  { id: 'github-light', label: 'GitHub Light', background: '#f6f8fa', accent: '#cf222e' },
  { id: 'one-dark', label: 'One Dark', background: '#282c34', accent: '#c678dd' },
  { id: 'dracula', label: 'Dracula', background: '#282a36', accent: '#ff79c6' },
  { id: 'monokai', label: 'Monokai', background: '#272822', accent: '#a6e22e' },
  { id: 'nord', label: 'Nord', background: '#2e3440', accent: '#88c0d0' },
  { id: 'solarized-light', label: 'Solarized Light', background: '#fdf6e3', accent: '#b58900' },
]

const storageKey = 'sorna.codeBlockTheme'

/** Sets the theme of all code blocks. The event lets the preferences sync it to other devices. */
export function setCodeBlockTheme(id: CodeBlockTheme): void {
  writeLocalStorage(storageKey, id)
  setPageTheme(id)
  announce('sorna:codeblock-theme-change', id)
}

/** Call once at start-up, so that guest pages and the first paint use the chosen theme, too. */
export const applyStoredCodeBlockTheme = () => setPageTheme(getStoredCodeBlockTheme())

function setPageTheme(id: CodeBlockTheme): void {
  document.documentElement.dataset.codeTheme = id
}

export function useCodeBlockTheme(): CodeBlockTheme {
  return useSyncExternalStore(subscribe, getStoredCodeBlockTheme)
}

function getStoredCodeBlockTheme(): CodeBlockTheme {
  const stored = readLocalStorage(storageKey)
  return CODE_BLOCK_THEMES.find(({ id }) => id === stored)?.id ?? 'github-dark'
}

const subscribe = (listener: () => void) => on('sorna:codeblock-theme-change', listener)
