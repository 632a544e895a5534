/*
 * Checks the updater and its texts against a simulated desktop shell. Each test gets a fresh
 * updater that is already started, plays the shell's reports through `notify`, and looks at the
 * resulting state. Time is simulated too, so the delayed automatic check runs only when a test
 * advances the clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startI18n } from '@/i18n'
import type { DesktopUpdateStatus } from '@/platform/desktopBridge'
import { provideSaveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import {
  cleanReleaseNotes,
  describeDesktopUpdate,
  formatDownloadSize,
  getDesktopUpdatePhase,
  isMissingUpdateAsset,
} from './desktopStatus'
import { createDesktopUpdater, type DesktopUpdater } from './desktopUpdater'

/**
 * Set when the updater subscribes, so it is usable only after `open`.
 */
let notify: (status: DesktopUpdateStatus) => void
const shell = {
  checkForUpdates: vi.fn(async () => ({ ok: true }) as { ok: boolean; reason?: string; state?: DesktopUpdateStatus }),
  quitAndInstall: vi.fn(async () => {}),
}

let updater: DesktopUpdater
let stop: () => void
const dialog = () => updater.get().dialog

/**
 * A new updater has forgotten the dismissed versions but reads the stored preferences again.
 */
function open(): void {
  updater = createDesktopUpdater()
  stop = updater.start()
}

beforeEach(() => {
  startI18n()
  // Clears the recorded calls but keeps the mocks' implementations, so a test that needs a certain
  // answer has to set it.
  vi.clearAllMocks()
  vi.useFakeTimers()
  const on = (_: string, listener: (detail: unknown) => void) => {
    notify = listener
    return () => {}
  }
  window.sornaDesktop = { isDesktop: true, getAppInfo: async () => ({ version: '1.0.0' }), on, ...shell }
  open()
})
afterEach(() => {
  stop()
  vi.useRealTimers()
  delete window.sornaDesktop
})

it('offers a version until it is dismissed, and shows its download', () => {
  notify({ status: 'available', version: '1.1.0' })
  expect(dialog()).toBe('available')
  updater.remindLater()
  // The same version again: it was dismissed, so the dialog stays closed. 1.2.0 is another version
  // and opens it until the download begins.
  notify({ status: 'available', version: '1.1.0' })
  expect(dialog()).toBeNull()
  notify({ status: 'available', version: '1.2.0' })
  notify({ status: 'downloading', percent: 3 })
  expect(dialog()).toBeNull()
  // The phase outweighs the contradicting status. The following `not-available` would close only
  // an offer, not the finished download.
  notify({ phase: 'downloaded', status: 'error', version: '1.2.0' })
  notify({ status: 'not-available' })
  expect(dialog()).toBe('downloaded')
})

it('installs only after all text was saved', async () => {
  const heard = vi.fn()
  window.addEventListener('sorna:before-desktop-update', heard)
  const order: string[] = []
  let maySave = false
  const takeBack = provideSaveBeforeLeaving(async () => {
    order.push('saved')
    return maySave
  })
  shell.quitAndInstall.mockImplementation(async () => void order.push('installed'))
  notify({ status: 'downloaded', version: '1.1.0' })
  // Saving is refused, so the installation isn't called, the dialog stays and the updater is free
  // for another attempt.
  await updater.installNow()
  expect([order, dialog(), updater.get().isBusy]).toEqual([['saved'], 'downloaded', false])
  maySave = true
  await updater.installNow()
  expect(order).toEqual(['saved', 'saved', 'installed'])
  // Two reports of the installing phase, yet one event: it is announced once for each call of
  // `installNow`.
  notify({ status: 'preparing-install' })
  notify({ status: 'installing' })
  expect(heard).toHaveBeenCalledTimes(1)
  shell.quitAndInstall.mockRejectedValue(new Error('No rights'))
  await updater.installNow()
  expect([dialog(), updater.get().status?.message]).toEqual(['error', 'No rights'])
  takeBack()
})

it('reports failures only for checks that the user has started', async () => {
  const failure = { status: 'error', errorStage: 'check', message: 'offline' } as const
  shell.checkForUpdates.mockResolvedValue({ ok: false, state: failure })
  // Exactly the delay of the first automatic check. It fails like the check below, but without a
  // dialog, because nobody asked for it.
  await vi.advanceTimersByTimeAsync(5500)
  expect([shell.checkForUpdates.mock.calls.length, dialog()]).toEqual([1, null])
  await updater.checkNow()
  expect(dialog()).toBe('error')
  updater.closeDialog()
  shell.checkForUpdates.mockRejectedValue(new Error('gone'))
  await updater.checkNow()
  expect(describeDesktopUpdate(updater.get().status)).toContain('gone')

  updater.setChecksAutomatically(false)
  stop()
  // The second updater finds the stored preference and plans no check, even within a minute.
  open()
  shell.checkForUpdates.mockClear()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(shell.checkForUpdates).not.toHaveBeenCalled()
})

it('arranges once that a downloaded update is installed on quit', async () => {
  shell.checkForUpdates.mockResolvedValue({ ok: true })
  updater.setInstallsOnQuit(true)
  notify({ status: 'downloaded' })
  // Arrives while the first request is still under way and must not cause another.
  notify({ status: 'downloaded' })
  expect(shell.checkForUpdates).toHaveBeenCalledTimes(1)
  // Lets that request finish. From here on, only `installOnQuit` in the status holds back a second
  // one.
  await vi.advanceTimersByTimeAsync(1)
  notify({ status: 'downloaded', installOnQuit: true })
  expect(shell.checkForUpdates).toHaveBeenCalledTimes(1)
})

it.each([
  [{ errorStage: 'download', message: 'HTTP 404' }, true],
  [{ errorStage: 'download', message: 'Not-Found' }, true],
  [{ errorStage: 'download', message: 'port 40404 refused' }, false],
  [{ errorStage: 'install', message: 'HTTP 404' }, false],
] as const)('knows a missing installer by %o', (failure, isMissing) => {
  expect(isMissingUpdateAsset(failure)).toBe(isMissing)
  // The dialog opens for both stages without a request by the user; only a failed download can set
  // the notice about the missing installer.
  notify({ status: 'error', ...failure })
  expect([dialog(), updater.get().missingAsset !== null]).toEqual(['error', isMissing])
})

it('formats the messages of the shell', () => {
  // Without a status, with an empty one and with an unknown one, the phase is the same.
  expect([null, {}, { status: 'odd' as never }].map(getDesktopUpdatePhase)).toEqual(['idle', 'idle', 'idle'])
  // Two spaces before "link": the closing tag becomes one, and the other was there already.
  expect(cleanReleaseNotes('## New\r\n<b>Bold</b> [link](https://x.example)\n\n\n\nEnd')).toBe(
    'New\n Bold  link\n\nEnd',
  )
  expect(cleanReleaseNotes('x'.repeat(3000))).toHaveLength(1400)
  expect([1536, 150 * 2 ** 20, 0].map(formatDownloadSize)).toEqual(['1.50 KB', '150 MB', '—'])
})
