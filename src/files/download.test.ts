/*
 * Checks how files are saved within a simulated Android app. Small files must reach the native
 * plugin, while large ones go through the server or a browser window. The hook before each test
 * resets the shared `call` mock and stubs the bridge globals, so a test counts only its own plugin
 * calls.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { downloadAttachment, saveBlob } from './download'

const call = vi.fn()
/**
 * This is 62,914,560 bytes and has to be at least `maxPhoneFile`, or the large files would take
 * the plugin path too.
 */
const large = 60 * 2 ** 20

/** Simulates the Android app. */
beforeEach(() => {
  call.mockReset().mockReturnValue({ success: true, uri: 'content://1', displayPath: 'Download/a' })
  vi.stubGlobal('androidBridge', {})
  vi.stubGlobal('Capacitor', {
    isNativePlatform: () => true,
    getPlatform: () => 'android',
    PluginHeaders: [{ name: 'MediaStoreSave', methods: [{ name: 'saveFile', rtype: 'promise' }] }],
    nativePromise: async (_plugin: string, method: string) => call(method),
  })
})

it('saves files through the Android app, large ones by way of the server', async () => {
  const stage = vi.spyOn(api, 'stageGeneratedExport').mockResolvedValue({ downloadToken: 't', filename: 'b.zip' })
  const follow = vi.spyOn(api, 'downloadMarkdownExport').mockResolvedValue()
  expect(await saveBlob(new Blob(['a']), 'a.zip')).toBe(true)
  expect(stage).not.toHaveBeenCalled()
  // The size is overridden on a one-byte blob, so the test needn't allocate 60 MiB.
  await saveBlob(Object.defineProperty(new Blob(['b']), 'size', { value: large }), 'b.zip')
  expect(follow).toHaveBeenCalledWith('t', 'b.zip')
  call.mockReturnValue({ success: false, uri: '', canceled: true })
  expect(await saveBlob(new Blob(['a']), 'a.zip')).toBe(false)
  // Only the two small saves count; the staged file made no plugin call.
  expect(call).toHaveBeenCalledTimes(2)
})

it('opens a large attachment outside the app', async () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  const answer = (size: number) =>
    Object.assign(new Response('data', { headers: { 'content-length': String(size) } }), {
      blob: async () => new Blob(['data']),
    })
  vi.spyOn(globalThis, 'fetch').mockResolvedValueOnce(answer(4)).mockResolvedValueOnce(answer(large))
  await downloadAttachment('/api/attachments/1', 'a.pdf')
  expect(open).not.toHaveBeenCalled()
  await downloadAttachment('/api/attachments/1', 'film.mp4')
  expect(String(open.mock.calls[0]?.[0])).toContain('/api/attachments/1?download=1')
  // The small attachment made this call. The large one left before its body was read.
  expect(call).toHaveBeenCalledOnce()
})
