/*
 * Checks saving, sharing and opening against a faked Capacitor bridge. The encoding and the
 * plug-in proxy are real, and only the phone's answer is made up: tests set it through `call`,
 * then look at the requests that arrived there or at the error.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { openAndroidUri, saveToAndroid, shareExportedFiles } from './mediaStore'

/** An Android phone whose plug-in answers as told. */
const call = vi.fn()
beforeEach(() => {
  call.mockReset()
  // The error texts follow this attribute, and the tests match the English ones.
  document.documentElement.lang = 'en'
  vi.stubGlobal('androidBridge', {})
  vi.stubGlobal('Capacitor', {
    isNativePlatform: () => true,
    getPlatform: () => 'android',
    PluginHeaders: [
      {
        name: 'MediaStoreSave',
        methods: ['saveImage', 'saveFile', 'shareFiles', 'openUri'].map((name) => ({ name, rtype: 'promise' })),
      },
    ],
    // Capacitor sends methods whose header says `rtype: 'promise'` through this function.
    nativePromise: async (_plugin: string, method: string, options: unknown) => call(method, options),
  })
})

const file = (type: string) => new Blob(['abc'], { type })

it('saves pictures to the gallery, and lets the user choose a place for other files', async () => {
  call.mockReturnValue({ success: true, uri: 'content://1' })
  await saveToAndroid(file('image/png'), 'a.png')
  await saveToAndroid(file('image/svg+xml;charset=utf-8'), 'a.svg')
  // 'YWJj' is Base64 for 'abc'. The SVG loses its `charset` parameter and goes to `saveFile`,
  // although it is an image.
  expect(call.mock.calls).toEqual([
    [
      'saveImage',
      { base64Data: 'YWJj', fileName: 'a.png', mimeType: 'image/png', relativePath: 'Pictures/Sorna Note' },
    ],
    ['saveFile', { base64Data: 'YWJj', fileName: 'a.svg', mimeType: 'image/svg+xml' }],
  ])
})

it('accepts a cancelled dialog, and rejects a response without a URI', async () => {
  call.mockReturnValue({ success: false, uri: '', canceled: true })
  expect((await saveToAndroid(file('text/plain'), 'a.txt')).canceled).toBe(true)
  call.mockReturnValue({ success: true, uri: '' })
  await expect(saveToAndroid(file('image/png'), 'a.png')).rejects.toThrow('gallery')
  await expect(saveToAndroid(file('text/plain'), 'a.txt')).rejects.toThrow('did not save')
})

it('never calls the phone without files', async () => {
  await expect(shareExportedFiles([])).rejects.toThrow('nothing to share')
  await expect(openAndroidUri('')).rejects.toThrow('nothing to open')
  // Holds three bytes but reports 60 MiB, which exceeds the limit of 50 without allocating that
  // much.
  const film = Object.defineProperty(file('video/mp4'), 'size', { value: 60 * 2 ** 20 })
  await expect(saveToAndroid(film, 'a.mp4')).rejects.toThrow('too large')
  expect(call).not.toHaveBeenCalled()
})
