/*
 * Drives real browser pages against one shared server to check two promises of the backup dialog:
 * administrators with outdated dialogs don't undo each other's saves, and a restore reaches open
 * pages without losing text typed offline. Both tests open the dialog through the same helper, act
 * in several pages at once, and compare what the pages show with what the server returns. The
 * world is created once for both tests, so the settings saved by the first are still in place
 * during the second.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { BackupStatus, SmtpSettings } from '@/api/routes/admin'
import { admin, createWorld, editor, openNewNote, type World } from './world'

const wait = { timeout: 20_000 }

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/**
 * Returns a locator, not a fixed element, so later steps search the dialog as it is at that
 * moment.
 */
async function openBackups(page: Page) {
  await page.getByRole('button', { name: 'Settings', exact: true }).first().click()
  const dialog = page.getByRole('dialog').first()
  await dialog.getByRole('tab', { name: 'Data', exact: true }).click()
  await dialog.getByRole('button', { name: 'System', exact: true }).click()
  await dialog.getByRole('tab', { name: 'Backup', exact: true }).click()
  return dialog
}

test('keeps the changes of two administrators with outdated dialogs', async () => {
  const confirm = async (page: Page) => {
    await page.getByPlaceholder('Enter your login password').fill(admin.password)
    await page.keyboard.press('Enter')
  }
  const pages = [await world.open(), await world.open()] as const
  // Both dialogs must be open before the first save. Otherwise the second would load the new
  // values, and nothing would be outdated.
  const [mine, theirs] = [await openBackups(pages[0]), await openBackups(pages[1])]
  for (const dialog of [mine, theirs]) {
    await dialog.getByRole('switch', { name: 'Automatic backup' }).click()
    await dialog.getByRole('button', { name: /^Mail Channel/ }).click()
    await dialog.getByLabel('SMTP server', { exact: true }).waitFor(wait)
  }

  await theirs.getByLabel('Backups to keep').fill('90')
  // Two buttons have this name: the first saves the schedule, the last saves the SMTP settings.
  await theirs.getByRole('button', { name: 'Save settings' }).first().click()
  await confirm(pages[1])
  await theirs.getByText('The schedule was saved.').waitFor(wait)
  await theirs.getByLabel('SMTP server', { exact: true }).fill('theirs.example.com')
  await theirs.getByRole('button', { name: 'Save settings' }).last().click()
  await theirs.getByText('SMTP settings saved.').waitFor(wait)

  await mine.getByLabel('Daily at').click()
  await mine.getByRole('button', { name: 'Save settings' }).first().click()
  await confirm(pages[0])
  await mine.getByText('The schedule was saved.').waitFor(wait)
  // The count of 90 comes from their save, the daily mode from ours. Sending the whole outdated
  // form would put back the count this dialog was opened with.
  expect(await world.request<BackupStatus>('/backups/status')).toMatchObject({
    autoBackupRunning: true,
    autoBackupKeepCount: 90,
    autoBackupMode: 'daily',
  })

  await mine.getByLabel('SMTP server', { exact: true }).fill('mine.example.com')
  await mine.getByLabel('Sender name').fill('Garden')
  await mine.getByRole('button', { name: 'Save settings' }).last().click()
  // Both sides changed the server name, so the first attempt only reports the conflict and shows
  // their value. The sender name, changed on one side only, survives and is stored by the second
  // save.
  await mine.getByText(/Someone else changed/).waitFor(wait)
  expect(await mine.getByLabel('SMTP server', { exact: true }).inputValue()).toBe('theirs.example.com')
  await mine.getByRole('button', { name: 'Save settings' }).last().click()
  await mine.getByText('SMTP settings saved.').waitFor(wait)
  expect(await world.request<SmtpSettings>('/email/smtp')).toMatchObject({
    host: 'theirs.example.com',
    fromName: 'Garden',
  })
}, 120_000)

test('shows a restored backup on all open pages, and keeps unsent text', async () => {
  const { page, note } = await openNewNote(world, 'Diary', 'markdown')
  await editor(page).click()
  await page.keyboard.type('Yesterday')
  const text = () => world.request<{ content: string }>(`/notes/${note.id}`).then(({ content }) => content)
  // The text must be on the server before the backup starts, or the backup could lack it.
  await expect.poll(text, wait).toContain('Yesterday')

  // Created and restored in the administration dialog.
  const settings = await world.open()
  const dialog = await openBackups(settings)
  await dialog.getByRole('button', { name: 'Full backup now' }).click()
  await settings.getByPlaceholder('Enter your login password').fill(admin.password)
  await settings.keyboard.press('Enter')
  await dialog.getByText(/^manual-.*-full\.zip$/).waitFor(wait)
  // The server's name for the backup isn't known in advance. It is read here because the restore
  // dialog shows it as a placeholder and wants it typed in.
  const name = await dialog.getByText(/^manual-.*-full\.zip$/).innerText()

  const away = await world.open()
  await away.locator('[role=option][data-note-id]', { hasText: 'Diary' }).click()
  await editor(away).waitFor(wait)
  await expect.poll(() => editor(away).innerText(), wait).toContain('Yesterday')
  await editor(page).click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' and today')
  await expect.poll(text, wait).toContain('today')
  // This page must have received "today" before it goes offline, so that " on the train" is its
  // one unsent change.
  await expect.poll(() => editor(away).innerText(), wait).toContain('today')
  await away.context().setOffline(true)
  await editor(away).click()
  await away.keyboard.press('Control+End')
  await away.keyboard.type(' on the train')

  await dialog
    .getByRole('button', { name: /^Restore from this backup/ })
    .first()
    .click()
  await settings.getByPlaceholder(name).fill(name)
  await settings.getByRole('button', { name: 'Confirm Restore', exact: true }).click()
  await settings.getByText(/^Restore complete/).waitFor(wait)

  // Requests can fail while the restore is running. An empty string counts as "not yet", and the
  // poll goes on.
  await expect.poll(() => text().catch(() => ''), wait).toBe('Yesterday')
  // Reconnects are attempted at increasing intervals.
  await expect.poll(() => editor(page).innerText(), { timeout: 45_000 }).toBe('Yesterday')
  await away.context().setOffline(false)
  // Collects the texts of the notes, not their titles, because the unsent words may end up in a
  // note other than the diary.
  const titles = () =>
    world.request<{ contentText: string }[]>('/notes').then((notes) => notes.map(({ contentText }) => contentText))
  await expect.poll(() => titles().then((all) => all.join('|')), wait).toContain('on the train')
  // The words from the train must not be merged into the restored note, which still has exactly
  // its text from the backup.
  expect(await text()).toBe('Yesterday')
}, 240_000)
