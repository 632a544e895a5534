/*
 * Tests how the language is chosen, changed and loaded, and how a key becomes a text. `startWith`
 * sets up the stored choice and the browser's languages before it starts the translator, because
 * the language is determined at the start. Later checks go through the same functions that the app
 * imports.
 */
import { act, cleanup, renderHook } from '@testing-library/react'
import { useTranslation } from 'react-i18next'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { changeLanguage, currentLanguage, resolvedLanguage, startI18n, type TextKey, t } from '@/i18n'

function startWith(stored: string | undefined, browser: string[] = []): void {
  // `undefined` leaves the storage alone, whereas an empty string is really stored, to show that
  // it counts as no choice.
  if (stored !== undefined) localStorage.setItem('i18nextLng', stored)
  vi.spyOn(navigator, 'languages', 'get').mockReturnValue(browser)
  vi.spyOn(navigator, 'language', 'get').mockReturnValue(browser[0] as string)
  startI18n()
}

// Puts the browser's own languages back, so that no test inherits those of the one before.
beforeEach(() => vi.restoreAllMocks())

describe('choosing the language', () => {
  // Columns: stored choice, browser languages, reported code, language shown, sample text. With
  // `fr, en` only the first entry counts: the code stays `fr` and the texts are Chinese.
  it.each([
    ['stored choice wins', 'en', ['zh-CN'], 'en', 'en', 'Cancel'],
    ['browser, with its region', undefined, ['en-US', 'zh-CN'], 'en-US', 'en', 'Cancel'],
    ['browser, other Chinese', undefined, ['zh-TW'], 'zh-TW', 'zh-CN', '取消'],
    ['browser, no dictionary', undefined, ['fr', 'en'], 'fr', 'zh-CN', '取消'],
    ['nothing known', undefined, [], 'zh-CN', 'zh-CN', '取消'],
    ['empty choice', '', ['en'], 'en', 'en', 'Cancel'],
  ])('%s', (_name, stored, browser, code, resolved, cancel) => {
    startWith(stored, browser)
    expect([currentLanguage(), resolvedLanguage(), t('common.cancel')]).toEqual([code, resolved, cancel])
    // The code found is also stored, even if it came from the browser or the default.
    expect(localStorage.getItem('i18nextLng')).toBe(code)
  })

  it('renders visible texts again after a change, and stores the choice', async () => {
    startWith('en')
    const { result } = renderHook(() => useTranslation())
    const shown = () => [result.current.t('common.cancel'), result.current.i18n.language]
    expect(shown()).toEqual(['Cancel', 'en'])
    // `act` waits until the change has loaded and the hook has rendered again.
    await act(() => changeLanguage('zh-CN'))
    expect(shown()).toEqual(['取消', 'zh-CN'])
    cleanup()
    expect(t('common.cancel')).toBe('取消')
    expect(localStorage.getItem('i18nextLng')).toBe('zh-CN')
  })
})

it('loads a language again after a failure', async () => {
  // Gives the import below a fresh module that has no texts loaded yet and sees the mock.
  vi.resetModules()
  vi.doMock('./shell/en', () => Promise.reject(new TypeError('no network')))
  const { loadShellTexts } = await import('./shell')
  await expect(loadShellTexts('en')).rejects.toThrow()
  vi.doUnmock('./shell/en')
  // Passes by not throwing: a failed load must not be remembered as the result for that language.
  await loadShellTexts('en')
})

describe('looking a text up', () => {
  beforeEach(() => startWith('en'))

  // In a replacement string `$&` would insert the match, and `$t(...)` is i18next's syntax for
  // nesting; both must come out unchanged when they are part of a value.
  it.each([
    ['values', 'common.noteCount', { count: 1 }, '1 note'],
    ['markup stays as it is', 'tags.createTag', { name: '<b>&$&</b>' }, 'Create tag "<b>&$&</b>"'],
    [
      'a value is not read as a text of its own',
      'tags.createTag',
      { name: '$t(common.cancel) {{name}}' },
      'Create tag "$t(common.cancel) {{name}}"',
    ],
    ['an empty text counts', 'noteList.calendarMonth', 'month', ''],
    ['default, filled in', 'nowhere.atAll', { defaultValue: 'read {{count}}', count: 3 }, 'read 3'],
    ['default as a plain string', 'nowhere.atAll', '$t(common.cancel)', '$t(common.cancel)'],
    [
      'nothing: the key itself',
      'dataManager.siyuanUnsupportedNode.NodeX',
      {},
      'dataManager.siyuanUnsupportedNode.NodeX',
    ],
    ['a colon is part of the key', 'a:b', {}, 'a:b'],
    ['a group is no text', 'diary.media', {}, 'diary.media'],
    ['a group gives way to the default', 'diary.media', { defaultValue: '{{n}} files', n: 2 }, '2 files'],
  ])('%s', (_name, key, options, text) => {
    // The cast admits keys that don't exist, which the type would otherwise reject.
    expect(t(key as TextKey, options)).toBe(text)
  })
})
