/*
 * Checks how attachment URLs get signed, moved to the right server or swapped for local copies,
 * with the fetch layer and the page observer running over a fake server. A test calls `fetch` or
 * puts HTML on the page, lets pending rewrites finish, then compares addresses or the calls that
 * reached the fake. Signed URLs and the learned origin stay in module state that no hook clears,
 * so order matters: the page tests need the origin learned by the requests before them.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import {
  attachmentIdFromUrl,
  exposeOfflineAttachments,
  isDownloadAllowed,
  registerSignedAttachmentUrls,
  resolveAttachmentUrl,
  rewriteAttachmentUrl,
  watchRemovedAttachments,
} from './attachmentAccess'
import { installAttachmentAccessBridge } from './attachmentFetchLayer'
import { registerApiServices } from './services'

/**
 * Works for a single digit only: `id(10)` would have nine characters in its first group and fail
 * the id pattern.
 */
const id = (n: number) => `0000000${n}-aaaa-4bbb-8ccc-dddddddddddd`
const path = (n: number) => `/api/attachments/${id(n)}`
const signed = (n: number) => `${path(n)}?exp=9&sig=s${n}&scope=note`
const own = 'http://notes.example'

const server = vi.fn<typeof fetch>()
const json = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status })
/**
 * A timer fires after pending microtasks, so the observer's callback and a queued rewrite have run
 * by then.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))

beforeAll(() => {
  vi.stubGlobal('fetch', server)
  let copies = 0
  URL.createObjectURL = () => `blob:copy-${++copies}`
  URL.revokeObjectURL = () => {}
  watchRemovedAttachments()
  installAttachmentAccessBridge()
  // Must change nothing. A second layer would request the signed URLs once more, and the first
  // request test would count three calls instead of two.
  installAttachmentAccessBridge()
})

beforeEach(() => {
  localStorage.setItem('sorna-server-url', own)
  server.mockReset()
})

afterAll(() => vi.unstubAllGlobals())

const show = async (html: string) => {
  document.body.innerHTML = html
  await settle()
  return document.body.firstElementChild!
}

it('disallows downloads of files whose signed URL is view-only', () => {
  // In turn: scope `note`, scope `view`, and an id without a signed URL, which counts as allowed.
  registerSignedAttachmentUrls({ [id(7)]: signed(7), [id(8)]: signed(8).replace('note', 'view') })
  expect([7, 8, 9].map((n) => isDownloadAllowed(path(n)))).toEqual([true, false, true])
})

it('extracts the id from attachment URLs', () => {
  expect(attachmentIdFromUrl(`https://any.example${path(1)}?a=1#b`)).toBe(id(1))
  expect(['/api/attachments/x', `${path(1)}/thumb`, `/files/${id(1)}`].map(attachmentIdFromUrl)).toEqual([
    null,
    null,
    null,
  ])
})

describe('requests', () => {
  it('requests the signed URLs of an opened note with the caller’s token only', async () => {
    server.mockImplementation(async (input) =>
      String(input).includes('/access/urls') ? json({ urls: { [id(1)]: signed(1) } }) : json({ id: 'n' }),
    )
    const headers = { Authorization: 'Bearer t', 'X-Connection-Id': 'c' }
    await fetch(`${own}/api/notes/n`, { headers })
    expect(server).toHaveBeenCalledTimes(2)
    const [address, options] = server.mock.calls.find(([input]) => String(input).includes('access'))!
    expect(address).toBe(`${own}/api/attachments/access/urls?noteId=n`)
    expect([...new Headers(options?.headers)]).toEqual([['authorization', 'Bearer t']])
    // The new signature replaces `sig=old`, while `inline=1` and `#p2`, which the signed URL
    // lacks, are carried over to the server's origin.
    expect(rewriteAttachmentUrl(`http://localhost:3000${path(1)}?inline=1&sig=old#p2`)).toBe(
      `${own}${signed(1)}&inline=1#p2`,
    )
  })

  it('renews the signed URLs of a note that stays open for a day, once the page is looked at again', async () => {
    let signature = 'first'
    server.mockImplementation(async (input) =>
      String(input).includes('/access/urls')
        ? json({ urls: { [id(1)]: `${path(1)}?exp=9&sig=${signature}` } })
        : json({}),
    )
    await fetch(`${own}/api/notes/n`)
    signature = 'second'
    window.dispatchEvent(new Event('focus'))
    await settle()
    expect(resolveAttachmentUrl(path(1))).toContain('first')
    // The first focus renewed nothing, as the URLs were only moments old. 23 hours exceed the
    // renewal age of 22.
    const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 23 * 3_600_000)
    window.dispatchEvent(new Event('focus'))
    await vi.waitFor(() => expect(resolveAttachmentUrl(path(1))).toContain('second'))
    clock.mockRestore()
  })

  it('neither registers URLs of other servers nor sends them the token', async () => {
    server.mockImplementation(async () => json({ urls: {} }))
    await fetch('https://stranger.example/api/notes/n', { headers: { Authorization: 'Bearer t' } })
    expect(server).toHaveBeenCalledTimes(1)
    // Had the stranger's origin been learned, this localhost address would move there instead.
    expect(rewriteAttachmentUrl(`http://localhost${path(5)}`)).toBe(own + path(5))
  })

  it('requests no signed URLs for slim reads and headings', async () => {
    server.mockImplementation(async () => json({}))
    await fetch(`${own}/api/notes/n?slim=1`)
    await fetch(`${own}/api/notes/n/headings`)
    expect(server).toHaveBeenCalledTimes(2)
  })

  it('shows one message for many refused images', async () => {
    const showError = vi.fn()
    registerApiServices({ showError })
    server.mockImplementation(async () => json({ error: 'gone' }, 410))
    // Image 7 has a signed URL from the first test and image 6 has none, so the refusals take
    // different branches of the fetch layer but share one warning limit.
    await Promise.all([fetch(own + path(6)), fetch(own + path(7))])
    await settle()
    expect(showError.mock.calls).toEqual([['gone']])
  })
})

describe('the page', () => {
  it('replaces image URLs by signed ones, except in editors', async () => {
    // Only the first entry is stored: the second signs another id, `bad` is no id, and the last
    // lacks `sig=`.
    registerSignedAttachmentUrls({ [id(2)]: signed(2), [id(3)]: signed(2), bad: signed(2), [id(4)]: path(4) })
    const image = await show(`<img src="${path(2)}" srcset="${path(2)} 1x, /plain.png 2x">`)
    expect(image.getAttribute('src')).toBe(own + signed(2))
    expect(image.getAttribute('srcset')).toBe(`${own}${signed(2)} 1x, /plain.png 2x`)
    const editor = await show(`<div contenteditable="true"><img src="${path(2)}"></div>`)
    expect(editor.innerHTML).toContain(`src="${path(2)}"`)
    expect([3, 4].map((n) => resolveAttachmentUrl(path(n)))).toEqual([own + path(3), own + path(4)])
  })

  it('prefers the local copy, and uses the signed URL again once the copy is removed', async () => {
    registerApiServices({
      getOfflineAttachmentsByNote: async () => [{ id: id(2), blob: new Blob() }],
      markOfflineAttachmentsAccessed: async () => {},
    })
    const image = await show(`<img src="${path(2)}">`)
    await exposeOfflineAttachments('n')
    await settle()
    expect(image.getAttribute('src')).toMatch(/^blob:copy/)
    // The image still shows the copy's revoked URL. That stays mapped to its id, which leads back
    // to the URL signed in the previous test.
    window.dispatchEvent(new CustomEvent('sorna:offline-attachments-removed', { detail: { ids: [id(2)] } }))
    await settle()
    expect(image.getAttribute('src')).toBe(own + signed(2))
    // The image still carries the marker with the id, but the page itself set it, so an unknown
    // blob URL isn't taken for an expired copy.
    image.setAttribute('src', 'blob:a-preview-of-something-else')
    await settle()
    expect(image.getAttribute('src')).toBe('blob:a-preview-of-something-else')
  })
})
