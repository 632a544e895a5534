import { cleanup, configure, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { SystemUpdateJob } from '@/api/systemUpdate'
import { startI18n } from '@/i18n'
import { provideSaveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { TooltipProvider } from '@/ui/Tooltip'
import { SystemUpdatePanel } from './SystemUpdatePanel'
import { createSystemUpdateState } from './systemUpdateState'
import { formatBinarySize, shortenDigest } from './systemUpdateTexts'

// On a busy machine a second may pass before a dialog is there.
configure({ asyncUtilTimeout: 4000 })

/** A server that can upgrade itself. */
let role: string
let answers: Record<string, () => [status: number, body: object]>
let asked: { path: string; body: unknown; sudoToken: string | undefined }[]
const running: SystemUpdateJob = { id: 'j/1', status: 'running', phase: 'replacing_container', cancellable: true }

beforeEach(() => {
  startI18n()
  role = 'admin'
  asked = []
  answers = {
    '/me': () => [200, { id: 'u1', username: 'ada', role }],
    '/status': () => [200, { deployment: { label: 'Compose' }, canPreflight: true, latest: { version: '2.0.0' } }],
    '/auth/sudo': () => [200, { sudoToken: 'sudo' }],
    '/preflight': () => [200, { preflightId: 'p1', currentVersion: '1.0.0', targetVersion: '2.0.0' }],
    '/apply': () => [200, running],
    '/jobs/j%2F1': () => [200, running],
  }
  vi.stubGlobal('fetch', async (url: string, init: RequestInit = {}) => {
    const [path = '', answer] = Object.entries(answers).find(([end]) => url.endsWith(end)) ?? []
    const sudoToken = (init.headers as Record<string, string>)['X-Sudo-Token']
    asked.push({ path, body: init.body && JSON.parse(String(init.body)), sudoToken })
    const [status, body] = answer?.() ?? [404, {}]
    return Response.json(body, { status })
  })
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const button = (name: string | RegExp) => screen.findByRole('button', { name })

it('upgrades after a check, the password and the typed version', async () => {
  render(<SystemUpdatePanel />, { wrapper: TooltipProvider })
  const confirmPassword = async () => {
    await userEvent.type(await screen.findByLabelText(/^Your administrator password/), 'secret{Enter}')
  }
  fireEvent.click(await button(/prepare the upgrade to v2\.0\.0/))
  await confirmPassword()
  const upgrade = await button('Upgrade now')
  const version = screen.getByLabelText('Type 2.0.0 to confirm')
  fireEvent.click(screen.getByRole('checkbox'))
  await userEvent.type(version, '2.0.00')
  expect(upgrade).toHaveProperty('disabled', true)
  await userEvent.type(version, '{Backspace} ')
  expect(upgrade).toHaveProperty('disabled', false)
  fireEvent.click(upgrade)
  await confirmPassword()
  await screen.findByText('Creating the new container')
  expect(asked.find(({ path }) => path === '/apply')).toMatchObject({
    body: { preflightId: 'p1', currentVersion: '1.0.0', targetVersion: '2.0.0', confirmVersion: '2.0.0' },
    sudoToken: 'sudo',
  })
  expect(asked.filter(({ path }) => path === '/auth/sudo')).toHaveLength(2)
  expect(await button('Cancel safely')).toHaveProperty('disabled', false)
})

it('shows nothing to other users, and sends no requests for them', async () => {
  role = 'user'
  const { container } = render(<SystemUpdatePanel />, { wrapper: TooltipProvider })
  await waitFor(() => expect(asked).toHaveLength(1))
  await new Promise((resolve) => setTimeout(resolve))
  expect([container.textContent, asked.map(({ path }) => path)]).toEqual(['', ['/me']])
})

it('follows an upgrade while the server restarts, and reloads after all text was saved', async () => {
  vi.useFakeTimers()
  const reload = vi.fn()
  let maySave = false
  const takeBack = provideSaveBeforeLeaving(async () => maySave)
  const upgrade = createSystemUpdateState(reload)
  const end = async () => {
    answers['/jobs/j%2F1'] = () => [200, { ...running, status: 'completed', phase: 'completed' }]
    await vi.advanceTimersByTimeAsync(2000 + 4000)
  }
  upgrade.trackJob(running)
  answers['/jobs/j%2F1'] = () => [502, {}]
  await vi.advanceTimersByTimeAsync(800)
  expect(upgrade.get().isConnectionLost).toBe(true)
  await end()
  expect([upgrade.get().job?.status, reload.mock.calls.length]).toEqual(['completed', 0])
  maySave = true
  upgrade.trackJob(running)
  await end()
  expect(reload).toHaveBeenCalledTimes(1)
  takeBack()
})

it('stops polling for a job that the new server doesn’t know', async () => {
  vi.useFakeTimers()
  const upgrade = createSystemUpdateState()
  upgrade.trackJob(running)
  answers['/jobs/j%2F1'] = () => [404, {}]
  await vi.advanceTimersByTimeAsync(60_000)
  expect(asked.map(({ path }) => path)).toEqual(['/jobs/j%2F1', '/status'])
  expect([upgrade.get().job, upgrade.get().status?.latest?.version]).toEqual([null, '2.0.0'])
})

it('shortens digests', () => {
  expect(shortenDigest(`notes@sha256:${'0123456789abcdef'.repeat(4)}`)).toBe('sha256:0123456789a…abcdef')
  expect([undefined, 1536, 20 * 2 ** 20].map(formatBinarySize)).toEqual(['unknown', '1.5 KiB', '20 MiB'])
})
