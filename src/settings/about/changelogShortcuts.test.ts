/*
 * Tests `insertCurrentShortcuts` on the real changelog, in both languages, so a badly written
 * entry fails here as well.
 */
import { readFileSync } from 'node:fs'
import { afterEach, expect, it, vi } from 'vitest'
import { setShortcutOverride } from '@/shell/shortcuts'
import { insertCurrentShortcuts } from './changelogShortcuts'

const news: { entries: { body: string; bodyEn: string }[] } = JSON.parse(readFileSync('public/changelog.json', 'utf8'))
const bodies = news.entries.flatMap(({ body, bodyEn }) => [body, bodyEn])

afterEach(() => vi.restoreAllMocks())

it('shows the current shortcuts, and none on phones', () => {
  // Changes one shortcut, so that "Alt+M" below can only come from the current setting.
  setShortcutOverride('new-note', 'linux', [['Alt', 'M']])
  for (const body of bodies) {
    expect(body).not.toMatch(/Ctrl|Alt|⌘/)
    const text = insertCurrentShortcuts(body)
    for (const keys of ['Alt+M', 'Ctrl+K', 'Ctrl+Shift+/']) expect(text).toContain(`\`${keys}\``)
    expect(text).not.toMatch(/[{}]/)
  }
  for (const body of bodies) expect(insertCurrentShortcuts(body, true)).not.toMatch(/[{}]|Ctrl|Alt/)
  // `isPhone` stays false here, so the lines must vanish because `getShortcutLabel` gives no label
  // under a phone's user agent.
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Mozilla/5.0 (Linux; Android 15; Phone)')
  for (const body of bodies) expect(insertCurrentShortcuts(body)).not.toMatch(/[{}]|Ctrl|Alt/)
})
