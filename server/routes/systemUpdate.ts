/*
 * Tells administrators whether a newer version exists and which commands install it. The status
 * route combines the latest release with what is known about this installation, and adds a blocker
 * for each thing to be done by hand. The remaining routes answer the same API without ever
 * starting a job: they check the rights and then always fail.
 */
import type { SystemUpdateStatus } from '@/api/systemUpdate'
import { compareVersions } from '@/lib/compareVersions'
import packageInfo from '../../package.json' with { type: 'json' }
import { HttpError, localizerFor, notFound } from '../httpError'
import type { RouteFamily } from '../services'
import { findInstallation, missingSecrets, upgradeSteps } from '../site/upgradeGuide'

/** Reports available updates and the commands to install them. The server can't update itself. */
export const systemUpdateRoutes: RouteFamily = (app, { settings, auth, latestRelease }) => {
  app.get('/settings/system-update/status', async (request): Promise<SystemUpdateStatus> => {
    auth.requireAdmin(request)
    const localize = localizerFor(request)
    const [release, installation] = await Promise.all([latestRelease(), findInstallation(settings.dataFolder)])
    const { version, sourceUrl } = release
    // An unknown latest version counts as no update. The commands are still returned then, under a
    // title that names no version.
    const isUpdateAvailable = version !== undefined && compareVersions(packageInfo.version, version) < 0
    const blockers = [
      {
        code: 'NO_UPDATER',
        message: localize({
          en: 'This server can’t upgrade itself. Run these commands, one after the other, on the machine where it runs.',
          zh: '此服务端不能自动升级，请在运行它的电脑上依次执行以下命令。',
        }),
      },
    ]
    // Only the names of the missing secrets are put into the message, since the answer must not
    // reveal their values.
    const secrets = missingSecrets(installation)
    if (secrets.length > 0) {
      const names = secrets.join(', ')
      const message = localize({
        en: `Before the last command, set ${names} as you did before. Their values are not shown here.`,
        zh: `最后一条命令之前，请像之前一样设置 ${names}，此处不显示它们的值。`,
      })
      blockers.push({ code: 'SECRETS_NEEDED', message })
    }
    // Shown only if new files can come neither from a repository nor from the source address of
    // the release. In that case the user has to supply them before the last command.
    if (!installation.followsRepository && !sourceUrl) {
      const message = localize({
        en: `This installation doesn’t know where new versions come from. Before the last command, put the files of the new version into ${installation.folder}.`,
        zh: `此安装不知道新版本的来源：请在最后一条命令之前，把新版本的文件放入 ${installation.folder}。`,
      })
      blockers.push({ code: 'SOURCE_UNKNOWN', message })
    }
    return {
      deployment: { label: `Node.js ${process.versions.node}` },
      current: {},
      updater: { available: false, configured: false },
      latest: { version },
      canPreflight: false,
      updateAvailable: isUpdateAvailable,
      manualGuidance: {
        title: isUpdateAvailable
          ? localize({ en: `Upgrade to v${version}`, zh: `升级到 v${version}` })
          : localize({ en: 'Upgrade by hand', zh: '手动升级' }),
        steps: upgradeSteps(installation, new Date(), sourceUrl),
      },
      blockers,
    }
  })

  for (const action of ['preflight', 'apply']) {
    app.post(`/settings/system-update/${action}`, (request) => {
      auth.requireAdmin(request)
      // `refuse` always throws, so the handler needs no return value. The check above comes first,
      // so users without the right get that error instead.
      refuse()
    })
  }
  app.get('/settings/system-update/jobs/:id', (request) => {
    auth.requireAdmin(request)
    // No job is ever created here, so no id can be found, whatever its value.
    throw notFound()
  })
  app.post('/settings/system-update/jobs/:id/cancel', (request) => {
    auth.requireAdmin(request)
    refuse()
  })
}

/**
 * Answers with 409 because the request is valid but conflicts with what this server can do.
 */
function refuse(): void {
  throw new HttpError(409, 'UPGRADE_UNAVAILABLE', {
    en: 'This server can’t upgrade itself.',
    zh: '此服务端不支持在线升级',
  })
}
