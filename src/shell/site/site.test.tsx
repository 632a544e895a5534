/*
 * Checks the title, icons and editor font that a site's settings give the page, first through
 * `applySiteIdentity` alone, then through the provider with replaced API functions. Each test
 * starts with outdated icon links in the head, and the shared `api` object gets its own functions
 * back afterwards.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api, SERVER_URL_CHANGED_EVENT } from '@/api'
import { applySiteIdentity, SiteConfigProvider, useSiteConfig } from './index'

const members = { ...api }

beforeEach(() => {
  document.head.innerHTML = '<link rel="icon" href="/old.png"><link rel="shortcut icon" href="/old.png">'
})

afterEach(() => {
  cleanup()
  Object.assign(api, members)
})

/**
 * Reads the attribute, as `link.href` would give the resolved absolute URL.
 */
const icons = () =>
  [...document.head.querySelectorAll('link')].map((link) => [link.rel, link.type, link.getAttribute('href')])

const editorFont = () => document.documentElement.style.getPropertyValue('--editor-font-family')

it('replaces the icons of the page, or restores the built-in ones', () => {
  applySiteIdentity('Home', 'data:image/X-Icon;base64,AA')
  expect(icons()).toEqual([
    ['icon', 'image/x-icon', 'data:image/X-Icon;base64,AA'],
    ['apple-touch-icon', '', 'data:image/X-Icon;base64,AA'],
  ])
  applySiteIdentity('', '')
  expect(document.title).toBe('sorna-note')
  expect(icons()).toEqual([
    ['icon', 'image/svg+xml', '/favicon.svg'],
    ['apple-touch-icon', '', '/apple-touch-icon.svg'],
  ])
})

function Title() {
  const { siteConfig, isLoaded } = useSiteConfig()
  return <p>{isLoaded ? siteConfig.title : 'loading'}</p>
}

it('loads title and font after a change of the server, and uses defaults without a response', async () => {
  const settings = vi.fn(async () => ({ site_title: 'Home', editor_font_family: 'abcdefgh-1234' }))
  Object.assign(api, {
    getSiteSettingsPublic: settings,
    getFontsPublic: async () => [{ id: 'abcdefgh-1234', name: 'Kai' }],
  })
  render(
    <SiteConfigProvider>
      <Title />
    </SiteConfigProvider>,
  )
  await screen.findByText('Home')
  // Only the first eight characters of the font id enter the family name: `abcdefgh-1234` becomes
  // `CustomFont-abcdefgh`.
  expect(editorFont()).toBe("'CustomFont-abcdefgh', system-ui, sans-serif")

  // The font was deleted.
  Object.assign(api, { getFontsPublic: async () => [] })
  // `void` drops the boolean of `dispatchEvent`, so `act` gets a callback without a result.
  act(() => void window.dispatchEvent(new Event(SERVER_URL_CHANGED_EVENT)))
  await waitFor(() => expect(editorFont()).toBe('var(--interface-font-family)'))
  expect(document.querySelectorAll('style[id^="font-face-"]')).toHaveLength(1)

  // Fails the next call only. The title was 'Home' until then, so the default title below shows
  // that the failed load was handled.
  settings.mockRejectedValueOnce(new Error('unreachable'))
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  act(() => void window.dispatchEvent(new Event(SERVER_URL_CHANGED_EVENT)))
  await waitFor(() => expect(document.title).toBe('sorna-note'))
})
