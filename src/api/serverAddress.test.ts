import { afterEach, describe, expect, it, vi } from 'vitest'
import {
  buildServerUrl,
  clearServerUrl,
  extractServerHost,
  getBaseUrl,
  getServerUrl,
  isAndroidInvalidServerUrl,
  normalizeServerUrl,
  parseServerUrl,
  SERVER_URL_CHANGED_EVENT,
  setServerUrl,
} from './serverAddress'

afterEach(() => {
  history.replaceState(null, '', '/')
  window.sornaDesktop = undefined
})

describe('parsing', () => {
  it.each([
    ['  192.168.1.10:3001/ ', 'http://192.168.1.10:3001'],
    ['HTTPS://Notes.Example:443/', 'https://notes.example'],
    ['http://notes.example:80', 'http://notes.example'],
    ['https://me:secret@notes.example/sub/?a=1#b', 'https://notes.example/sub'],
    ['fe80::1', 'http://[fe80::1]'],
    ['fe80::1/64', 'http://[fe80::1]'],
    ['fe80::1/129', ''],
    ['http://[fe80::1]:3001/api/5', 'http://[fe80::1]:3001'],
    ['10.0.0.2/123', 'http://10.0.0.2/123'],
    ['notes.example/notes/api/docs/', 'http://notes.example/notes'],
    ['notes.example/apis', 'http://notes.example/apis'],
    ['null', ''],
    ['undefined', ''],
    ['file:///index.html', ''],
    ['   ', ''],
    [undefined, ''],
    ['http://', ''],
    ['http://a b', ''],
  ])('normalizes %j to %j', (text, expected) => {
    expect(normalizeServerUrl(text)).toBe(expected)
  })

  it.each([
    ['https://notes.example:8080/x', 'notes.example'],
    ['//notes.example:8080/x', 'notes.example'],
    ['[fe80::1]:3001', '[fe80::1]'],
    ['fe80::1/64', '[fe80::1]'],
    ['fe80::1/200', ''],
    ['[fe80::1', ''],
  ])('finds the host of %j', (text, host) => {
    expect(extractServerHost(text)).toBe(host)
  })

  it('splits a URL into fields and builds it again', () => {
    const parts = { protocol: 'https', host: '[fe80::1]', port: '', path: '/sub' } as const
    expect(parseServerUrl('https://[fe80::1]:443/sub/')).toEqual(parts)
    expect(buildServerUrl(parts)).toBe('https://[fe80::1]/sub')
    expect(buildServerUrl({ protocol: 'http', host: 'https://10.0.0.2:8080/x', port: '80a', path: 'sub/' })).toBe(
      'http://10.0.0.2/sub',
    )
  })

  it('recognizes URLs that a phone can’t reach', () => {
    expect(
      ['', 'nonsense', 'http://localhost:3001', 'http://[::1]', 'http://10.0.0.2'].map(isAndroidInvalidServerUrl),
    ).toEqual([true, true, true, true, false])
  })
})

describe('the stored URL', () => {
  const open = (serverUrl: string) => history.replaceState(null, '', `/?serverUrl=${serverUrl}`)

  it('is announced when it changes', () => {
    const heard = vi.fn()
    const listen = (event: Event) => heard((event as CustomEvent).detail.serverUrl)
    window.addEventListener(SERVER_URL_CHANGED_EVENT, listen)
    setServerUrl('  ')
    setServerUrl('notes.example/api')
    expect(getBaseUrl()).toBe('http://notes.example/api')
    clearServerUrl()
    expect(getBaseUrl()).toBe('/api')
    window.removeEventListener(SERVER_URL_CHANGED_EVENT, listen)
    expect(heard.mock.calls).toEqual([['http://notes.example'], ['']])
  })

  it.each([
    ['', 'http://query.example'],
    ['http://127.0.0.1:3001', 'http://query.example'],
    ['http://stored.example', 'http://stored.example'],
  ])('with %j stored, a URL in the query results in %j', (stored, expected) => {
    if (stored) setServerUrl(stored)
    open('query.example')
    expect(getServerUrl()).toBe(expected)
  })

  it('ignores the URL in the query while a token is stored, except in the desktop and phone apps', () => {
    localStorage.setItem('sorna-token', 'secret')
    open('stranger.example')
    expect(getServerUrl()).toBe('')
    window.sornaDesktop = { isDesktop: true }
    expect(getServerUrl()).toBe('http://stranger.example')
  })
})
