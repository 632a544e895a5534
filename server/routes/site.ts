/*
 * Serves what concerns the whole site: its health and version, the settings and the editor fonts.
 * Settings are stored as text under a key; `validators` decides which keys can be written, and
 * `siteSettings` builds the answer for both reading and saving. A font consists of a table row and
 * a file stored under the same id. Uploading stores the file before the row and deleting removes
 * the row before the file, so a listed font has its file.
 */
import { randomUUID } from 'node:crypto'
import { extname } from 'node:path'
import type { ServerVersionInfo, SiteSettings } from '@/api/records'
import type { EditorFont } from '@/api/routes/site'
import { mergeChange } from '@/lib/mergeChange'
import { normalizePublicOrigin } from '@/lib/webOrigin'
import packageInfo from '../../package.json' with { type: 'json' }
import { readSetting, writeSetting } from '../data/siteSettings'
import { forbidden, invalid, localizerFor, notFound } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { anyLength, inputOf, textOf } from '../requests/input'
import { forVisitors, type IdParams, type RouteFamily } from '../services'
import { readBuildId } from '../site/clientPages'

/**
 * `format` is a key of `fontTypes`. A font whose `userId` is `null` can be deleted by
 * administrators only.
 */
interface StoredFont {
  id: string
  userId: string | null
  name: string
  format: string
}

/** The oldest supported client version. Set by releases that break compatibility. */
const minClientVersion: string | undefined = undefined
/**
 * 67,108,864 bytes, for each file and not for the whole upload.
 */
const maxFontSize = 64 * 2 ** 20
/** The first bytes of valid font files. */
const fontSignatures = ['\0\u0001\0\0', 'true', 'OTTO', 'ttcf', 'wOFF', 'wOF2']
/**
 * Also serves as the list of extensions accepted for uploads.
 */
const fontTypes: Record<string, string> = {
  ttf: 'font/ttf',
  otf: 'font/otf',
  ttc: 'font/collection',
  otc: 'font/collection',
  woff: 'font/woff',
  woff2: 'font/woff2',
}

/** Settings that administrators may change, with the validation of their values. */
const validators: Record<string, { test(value: string): boolean }> = {
  site_title: /^.{0,100}$/s,
  // A picture of one MiB, as a data address.
  site_favicon: /^(?!.{1500001})(data:image\/.*)?$/s,
  // Shown in one line below the sign-in card.
  site_icp_beian: /^.{0,100}$/,
  site_public_web_origin: { test: (value) => !value || (value.length <= 500 && normalizePublicOrigin(value) !== '') },
  editor_font_family: /^[\w-]{0,64}$/,
  web_ui_enabled: /^(true|false)$/,
}

export const siteRoutes: RouteFamily = (app, { settings, db, auth, transaction, files, latestRelease }) => {
  // Restores access after an administrator has disabled the web pages for every browser.
  if (settings.enablesWebUi) writeSetting(db, 'web_ui_enabled', 'true')

  app.get('/health', forVisitors, () => ({ status: 'ok' }))
  app.get(
    '/version',
    forVisitors,
    async (): Promise<ServerVersionInfo> => ({
      appVersion: packageInfo.version,
      frontendBuildId: await readBuildId(settings.clientFolder),
      minClientVersion,
    }),
  )

  app.get('/releases/latest', forVisitors, latestRelease)

  function siteSettings(): SiteSettings {
    const configuredOrigin = readSetting(db, 'site_public_web_origin')
    // A stored origin wins over the one from the server configuration. If both are empty, the
    // source is reported as `current`.
    const origin = configuredOrigin || normalizePublicOrigin(settings.publicWebOrigin)
    // Anything but the text 'false' counts as on, including a setting that was never saved.
    const readSwitch = (key: string) => (readSetting(db, key) === 'false' ? 'false' : 'true')
    return {
      site_title: readSetting(db, 'site_title', 'sorna-note'),
      site_favicon: readSetting(db, 'site_favicon'),
      site_icp_beian: readSetting(db, 'site_icp_beian'),
      site_public_web_origin: origin,
      site_public_web_origin_source: configuredOrigin ? 'settings' : origin ? 'environment' : 'current',
      editor_font_family: readSetting(db, 'editor_font_family'),
      web_ui_enabled: readSwitch('web_ui_enabled'),
      feature_personal_export_enabled: readSwitch('feature_personal_export_enabled'),
      feature_personal_import_enabled: readSwitch('feature_personal_import_enabled'),
    }
  }

  app.get('/settings', forVisitors, siteSettings)
  app.put('/settings', (request) => {
    auth.requireAdmin(request)
    const input = mergeChange(inputOf(request.body))
    // Saves all or nothing: an invalid value throws, and the values written before it are rolled
    // back.
    transaction(() => {
      // Goes through the known keys and not the sent ones, so unknown keys in the request are
      // ignored.
      for (const [key, validator] of Object.entries(validators)) {
        // Omitted settings keep their stored value.
        if (input[key] === undefined) continue
        // Switches may be sent as a boolean or as text, and both are stored as text. Other values
        // are trimmed before they are checked, so the limits apply to what is stored.
        const value =
          typeof input[key] === 'boolean' ? String(input[key]) : (textOf(input, key, anyLength) ?? '').trim()
        if (!validator.test(value) && key === 'site_public_web_origin') {
          throw invalid(
            'Please enter a whole address, such as https://notes.example.com.',
            '请输入完整地址，例如 https://notes.example.com',
          )
        }
        if (!validator.test(value)) throw invalid(`The value of "${key}" is not allowed.`, `“${key}”的值无效`)
        writeSetting(db, key, value)
      }
    })
    return siteSettings()
  })

  const findFont = db.prepare('SELECT id, userId, name, format FROM fonts WHERE id = ?')

  // Style sheets can't send a token, so fonts are public.
  app.get('/fonts', forVisitors, () => {
    // Leaves out the uploader, since visitors can read this list. The id keeps fonts of the same
    // name in a fixed order.
    return db.prepare('SELECT id, name, format FROM fonts ORDER BY name, id').all() as EditorFont[]
  })
  app.get<IdParams>('/fonts/file/:id', forVisitors, (request, reply) => {
    const font = findFont.get(request.params.id) as StoredFont | undefined
    if (!font) throw notFound()
    // Browsers may keep a font for 365 days without asking again. This requires that the file
    // behind an id never changes; each upload gets a new id.
    reply.headers({
      'Content-Type': fontTypes[font.format],
      'Cache-Control': 'public, max-age=31536000, immutable',
    })
    // Both options are off so that `sendFile` doesn't replace the headers set above.
    return reply.sendFile(files.relativePath(font.id), files.folder, { contentType: false, cacheControl: false })
  })

  app.post('/fonts/upload', async (request) => {
    const user = auth.requireUser(request)
    const uploaded: EditorFont[] = []
    const errors: string[] = []
    // Each file is judged on its own: a refused one adds an error, and the others are still
    // stored.
    for await (const part of request.files({ limits: { fileSize: maxFontSize, files: 50 } })) {
      // The stream has to be read to its end first, because `truncated` is only reliable after
      // that.
      const incoming = await files.receive(part.file)
      const filename = part.filename ?? ''
      const format = extname(filename).slice(1).toLowerCase()
      // Both the extension and the first four bytes must be known. `Object.hasOwn` keeps inherited
      // names such as "constructor" from passing as an extension.
      const isFont = Object.hasOwn(fontTypes, format) && fontSignatures.includes(await incoming.readStart(4))
      if (part.file.truncated || !isFont) {
        await incoming.discard()
        // A file that is both too large and no font is reported as no font.
        const reason = isFont
          ? { en: 'is larger than 64 MB', zh: '超过 64 MB' }
          : { en: 'is not a font', zh: '不是有效的字体文件' }
        errors.push(`${filename} ${localizerFor(request)(reason)}`)
        continue
      }
      // Cuts off the extension and its dot: "Serif.woff2" has a format of five characters, so six
      // are removed and "Serif" remains.
      const font = { id: randomUUID(), name: filename.slice(0, -format.length - 1), format }
      // Stored before the row is inserted, so a failure here leaves no font in the list without a
      // file.
      await incoming.commit(font.id)
      db.prepare(
        'INSERT INTO fonts (id, userId, name, format, createdAt) VALUES (@id, @userId, @name, @format, @createdAt)',
      ).run({ ...font, userId: user.id, createdAt: serverTimestamp() })
      uploaded.push(font)
    }
    return { uploaded, errors }
  })

  app.delete<IdParams>('/fonts/:id', async (request) => {
    const user = auth.requireUser(request)
    const font = findFont.get(request.params.id) as StoredFont | undefined
    if (!font) throw notFound()
    // Users may delete the fonts they uploaded, administrators all of them.
    if (user.role !== 'admin' && font.userId !== user.id) throw forbidden()
    // With the row gone first, a failed file removal leaves an unlisted file and not a listed font
    // that can't be loaded.
    db.prepare('DELETE FROM fonts WHERE id = ?').run(font.id)
    await files.remove(font.id)
    return { success: true }
  })
}
