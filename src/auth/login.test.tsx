/*
 * Renders the login page against a stubbed `fetch` and checks what the user sees and which
 * requests go out. `answers` maps the end of a URL to a reply, and `sent` collects the POST
 * requests, so an empty `sent` proves that no password left the page. Some tests also set
 * `window.sornaDesktop` to play the desktop shell. The remaining tests call the address helpers
 * directly, without a page.
 */
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { startI18n, t } from '@/i18n'
import type { DesktopLogin } from '@/platform/desktopBridge'
import { LoginPage } from './LoginPage'
import { checkServer, formatServerInput, splitServerInput } from './serverCheck'

interface Sent {
  url: string
  body: Record<string, string>
}

let sent: Sent[]
/**
 * Each function gets the request body and returns the status and the JSON to answer with. Only the
 * two entries set in `beforeEach` are renewed; others stay for later tests.
 */
const answers: Record<string, (body: Record<string, string>) => [number, object]> = {}
const user = { id: 'u1', username: 'ada' }

beforeAll(() => startI18n())
beforeEach(() => {
  sent = []
  answers['/register/config'] = () => [200, { allowRegistration: true, hasUsers: false, userCount: 0 }]
  answers['/health'] = () => [200, { status: 'ok' }]
  vi.stubGlobal('fetch', async (url: string, init?: RequestInit) => {
    // Requests without a body are read as an empty object, as `JSON.parse` would fail on an empty
    // text.
    const body = JSON.parse(String(init?.body ?? '{}'))
    // Leaves out the GET requests, with which the page only asks about the server.
    if (init?.method === 'POST') sent.push({ url, body })
    // The first key that ends the URL wins. Unknown routes answer 404.
    const [status, answer] = Object.entries(answers).find(([end]) => url.endsWith(end))?.[1](body) ?? [404, {}]
    return new Response(JSON.stringify(answer), { status })
  })
})
afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
})

/** The kit's box asks for one. */
class Observer {
  observe() {}
  unobserve() {}
  disconnect() {}
}

/**
 * The spaces around the name are deliberate: the first test expects `ada` in the request. Enter
 * submits the form.
 */
async function typeCredentials(): Promise<void> {
  await userEvent.type(await screen.findByLabelText(t('auth.username')), ' ada ')
  await userEvent.type(screen.getByLabelText(t('auth.password')), 'secret{Enter}')
}

it('explains the error if the server returns a web page', async () => {
  // Builds a new response for each call, since a body can be read only once.
  const page = () => new Response('<!doctype html>', { headers: { 'Content-Type': 'text/html' } })
  vi.stubGlobal('fetch', async () => page())
  const parts = { protocol: 'https', host: 'home.example', port: '', path: '' } as const
  const error = t('api.check.webPage', { status: 'HTTP 200' })
  expect(await checkServer(parts)).toEqual({ error })
})

describe('signing in', () => {
  it('asks for the second factor, and keeps a wrong code in the field', async () => {
    answers['/auth/login'] = () => [200, { requires2FA: true, ticket: 'T', username: 'ada' }]
    // Accepts only the full code, which the test reaches in two steps.
    answers['/2fa/verify'] = ({ code }) =>
      code === '123456' ? [200, { token: 'x.y.z', user }] : [400, { code: 'TFA_INVALID_CODE', error: 'no' }]
    const onLogin = vi.fn()
    render(<LoginPage onLogin={onLogin} />)
    await typeCredentials()
    const code = await screen.findByLabelText(t('auth.twoFactor.codeLabel'))
    await userEvent.type(code, '123{Enter}')
    // The page shows its own text here, not the server's `no`.
    expect(await screen.findByRole('alert')).toHaveProperty('textContent', t('auth.twoFactor.verifyFailed'))
    // Adds to the `123` that is still in the field. If the page had cleared it, the server would
    // get `456` and refuse again.
    await userEvent.type(code, '456{Enter}')
    await vi.waitFor(() => expect(onLogin).toHaveBeenCalledWith('x.y.z', user))
    expect(sent[0]?.body).toMatchObject({
      username: 'ada',
      password: 'secret',
      deviceId: expect.stringMatching(/^dev_/),
    })
    expect(localStorage.getItem('sorna-token')).toBe('x.y.z')
  })

  it('takes no focus if the user was typing when the session ended', async () => {
    const { unmount } = render(<LoginPage onLogin={vi.fn()} isUnexpected />)
    // Typed at whatever has the focus, as by a user in the middle of a note. None of it may end up
    // in the form.
    await userEvent.keyboard('and so on')
    expect(screen.getByLabelText(t('auth.username'))).toHaveProperty('value', '')
    unmount()
    // The counterpart: without `isUnexpected`, the name field does take the focus.
    render(<LoginPage onLogin={vi.fn()} />)
    expect(document.activeElement).toBe(screen.getByLabelText(t('auth.username')))
  })

  it('shows why the sign-in was refused, and keeps the input', async () => {
    answers['/auth/login'] = () => [400, { error: 'The password is wrong.' }]
    render(<LoginPage onLogin={vi.fn()} />)
    await typeCredentials()
    expect(await screen.findByRole('alert')).toHaveProperty('textContent', 'The password is wrong.')
    expect(screen.getByLabelText(t('auth.password'))).toHaveProperty('value', 'secret')
  })

  it('asks before it sends a password to a server from a link', async () => {
    // The address comes from the query of the page, not from the user.
    history.replaceState(null, '', '/?serverUrl=https://stranger.example')
    const asked = vi.spyOn(window, 'confirm').mockReturnValue(false)
    render(<LoginPage onLogin={vi.fn()} isClientMode />)
    await typeCredentials()
    await vi.waitFor(() => expect(asked).toHaveBeenCalledWith(expect.stringContaining('https://stranger.example')))
    await screen.findByRole('alert')
    // After a refusal, nothing was sent and the address wasn't stored either, so a later visit
    // won't use it.
    expect([sent, localStorage.getItem('sorna-server-url')]).toEqual([[], null])
    asked.mockReturnValue(true)
    // The credentials are still in the form, so agreeing this time is enough to send them.
    await userEvent.click(screen.getByRole('button', { name: t('auth.loginButton') }))
    await vi.waitFor(() => expect(sent[0]?.url).toContain('https://stranger.example'))
    // The address bar outlives the test and would pass the server on to the next one.
    history.replaceState(null, '', '/')
  })

  it('signs in to a NAS whose gateway requires its own sign-in', async () => {
    vi.stubEnv('SORNA_NAS_DOMAIN', 'nas.example')
    // Keeps the page's listeners by channel, so that the test can send events as the shell would.
    const heard: Record<string, (detail?: unknown) => void> = {}
    const openUgreenRemoteWorkspace = vi.fn(async () => ({ ok: true }))
    window.sornaDesktop = {
      isDesktop: true,
      openUgreenRemoteWorkspace,
      on: (channel, listener) => {
        heard[channel] = listener
        return () => {}
      },
    }
    localStorage.setItem('sorna-server-url', 'https://home.nas.example')
    // The gateway blocks the health check until the user has signed in there.
    answers['/health'] = () => [403, {}]
    answers['/auth/login'] = () => [200, { token: 'x.y.z', user }]
    const onLogin = vi.fn()
    render(<LoginPage onLogin={onLogin} isClientMode />)
    await typeCredentials()
    await screen.findByText(t('auth.ugreenAccess.waiting'))
    expect(openUgreenRemoteWorkspace).toHaveBeenCalledWith('https://home.nas.example')
    // This host contains the NAS domain but doesn't end with it, so the event must not continue
    // the sign-in. The cancellation that follows still finds the page waiting, and no password was
    // sent.
    heard['ugreen:gateway-ready']?.({ serverUrl: 'https://nas.example.stranger.example' })
    heard['ugreen:auth-cancelled']?.()
    expect(await screen.findByRole('alert')).toHaveProperty('textContent', t('auth.ugreenAccess.cancelled'))
    expect(sent).toEqual([])

    await userEvent.click(screen.getByRole('button', { name: t('auth.loginButton') }))
    await screen.findByText(t('auth.ugreenAccess.waiting'))
    // Has to change before the event, since the gateway counts as open from then on.
    answers['/health'] = () => [200, { status: 'ok' }]
    heard['ugreen:gateway-ready']?.({ serverUrl: 'https://home.nas.example' })
    await vi.waitFor(() => expect(onLogin).toHaveBeenCalledWith('x.y.z', user), { timeout: 20_000 })
    // Assigned directly, so `vi.unstubAllGlobals` doesn't remove it. Stubbed environment values
    // need their own reset too.
    delete window.sornaDesktop
    vi.unstubAllEnvs()
  })

  it.each(['before', 'after'])('keeps a name that was typed %s the remembered one was loaded', async (time) => {
    vi.stubGlobal('ResizeObserver', Observer)
    // Replaced by the resolver of the `load` promise, so the test decides when the remembered
    // credentials arrive.
    let read = (_: DesktopLogin) => {}
    const load = () =>
      new Promise<DesktopLogin>((resolve) => {
        read = resolve
      })
    const isEncryptionAvailable = vi.fn(async () => true)
    // Saving and clearing aren't the subject here, so both just report a failure.
    const notAsked = async () => ({ ok: false })
    window.sornaDesktop = { credentials: { load, isEncryptionAvailable, save: notAsked, clear: notAsked } }
    render(<LoginPage onLogin={vi.fn()} isClientMode />)
    const name = await screen.findByLabelText(t('auth.username'))
    await userEvent.click(name)
    if (time === 'before') await userEvent.keyboard('bo')
    read({ serverUrl: 'https://old.example', username: 'ada', password: 'secret', autoLogin: false })
    await screen.findByRole('checkbox')
    if (time === 'after') await userEvent.keyboard('bo')
    // In both orders the field holds `bo` alone, neither replaced by `ada` nor appended to it.
    expect(name).toHaveProperty('value', 'bo')
    delete window.sornaDesktop
  })

  it('never sends the password after the address was cleared', async () => {
    localStorage.setItem('sorna-server-url', 'http://notes.example:3001')
    render(<LoginPage onLogin={vi.fn()} isClientMode />)
    // The stored address still exists, but the page must not fall back to it once the field is
    // empty.
    await userEvent.clear(await screen.findByLabelText(t('auth.serverAddress')))
    await typeCredentials()
    // `typeCredentials` ended with Enter, so this also covers submitting by keyboard and not just
    // the button.
    expect(screen.getByRole('button', { name: t('auth.loginButton') })).toHaveProperty('disabled', true)
    expect(sent).toEqual([])
  })
})

// Each row holds the input, the selected protocol, and the expected protocol and text. A protocol
// in the input beats the selected one, as in the first row; without one, the selection stays. The
// ending `/api/` is dropped while the path before it remains, and a bare IPv6 address gets
// brackets.
it.each([
  ['https://10.0.0.2:3001/notes/api/', 'http', 'https', '10.0.0.2:3001/notes'],
  ['nas.local:3001', 'https', 'https', 'nas.local:3001'],
  ['fe80::1', 'http', 'http', '[fe80::1]'],
] as const)('takes %s apart', (text, selected, protocol, shown) => {
  const parts = splitServerInput(text, selected)
  expect(parts?.protocol).toBe(protocol)
  // If the input can't be parsed, `parts` itself is compared and the test fails without calling
  // the formatter.
  expect(parts && formatServerInput(parts)).toBe(shown)
})
