/*
 * Offers the files of the latest release for download, grouped by category, along with a choice of
 * mirror and a command for running the container. useLatestRelease supplies the release; its
 * assets are grouped here, and each row works out its own link from the chosen mirror and the
 * release's tag. If the release is unavailable or has no files to show, an empty state takes the
 * place of the groups and links to the release page where its address is known.
 */
import {
  Check,
  Copy,
  Download,
  ExternalLink,
  Globe,
  HardDrive,
  Info,
  type LucideIcon,
  Monitor,
  RefreshCw,
  Smartphone,
} from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ReleaseAsset } from '@/api/records'
import { formatBytes } from '@/lib/formatBytes'
import { useCopy } from '@/platform/useCopy'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { SettingsSection } from '../SettingsRow'
import { useLatestRelease } from '../useLatestRelease'
import {
  buildMirrorDownloadUrl,
  DOCKER_RUN_COMMAND,
  DOWNLOAD_MIRRORS,
  type DownloadMirror,
  findMirror,
  groupReleaseAssets,
  type ReleaseCategory,
} from './downloads'
import './texts'

/**
 * Partial, because categories without an entry fall back to the Monitor icon.
 */
const icons: Partial<Record<ReleaseCategory, LucideIcon>> = {
  android: Smartphone,
  fpk: HardDrive,
  upk: HardDrive,
  clipper: Globe,
}

export function DownloadClientsPanel() {
  const { t } = useTranslation()
  const { release, lastAvailableRelease, isLoading, reload } = useLatestRelease()
  // '' is the value of the direct download in MirrorChoice. The id is kept instead of the mirror,
  // which is looked up on each render.
  const [mirrorId, setMirrorId] = useState('')
  const mirror = DOWNLOAD_MIRRORS.find(({ id }) => id === mirrorId)
  // A release that hasn't loaded or isn't available gives an empty array, so no groups are drawn.
  // The messages below then tell the cases apart by `release.available`, and both wait until
  // loading has ended.
  const groups = groupReleaseAssets((release?.available && release.assets) || [])
  // Version, tag and page link come from the last available release, so they can still be shown
  // while `release` itself is unavailable.
  const releasePageUrl = lastAvailableRelease?.htmlUrl
  const version = lastAvailableRelease?.version
  // Without a tag, one is built from the version: '1.4.0' gives 'v1.4.0'. If neither is known, the
  // tag is ''.
  const tag = lastAvailableRelease?.tag || (version ? `v${version}` : '')
  return (
    <>
      <SettingsSection
        title={t('download.title')}
        description={t(DOWNLOAD_MIRRORS.length > 0 ? 'download.subtitleMirrors' : 'download.subtitle')}
      >
        <div className="flex flex-wrap items-center gap-x-3 gap-y-2 py-3">
          <span className="text-tertiary">{t('download.latestVersion')}</span>
          <span className="font-semibold tabular-nums">
            {isLoading && !version && '…'}
            {version ? `v${version}` : !isLoading && '—'}
          </span>
          {releasePageUrl && <PageLink href={releasePageUrl}>{t('download.releasePage')}</PageLink>}
          <Button size="sm" variant="ghost" icon={<RefreshCw />} busy={isLoading} onClick={reload} className="ml-auto">
            {t('download.refresh')}
          </Button>
        </div>
        {DOWNLOAD_MIRRORS.length > 0 && <MirrorChoice value={mirrorId} onChange={setMirrorId} />}
      </SettingsSection>
      {release && !release.available && !isLoading && (
        <EmptyState
          failed
          icon={<Download />}
          title={t('download.unavailable')}
          description={<UnavailableReason reason={release.reason} />}
          action={releasePageUrl && <PageLink href={releasePageUrl}>{t('download.openReleasePage')}</PageLink>}
        />
      )}
      {release?.available && groups.length === 0 && !isLoading && (
        <EmptyState
          icon={<Download />}
          title={t('download.noAssets')}
          action={releasePageUrl && <PageLink href={releasePageUrl}>{t('download.releasePage')}</PageLink>}
        />
      )}
      {groups.map(({ category, assets }) => {
        const Icon = icons[category] ?? Monitor
        return (
          <section key={category} className="mb-5">
            <h4 className="flex items-center gap-2 font-medium text-secondary">
              <Icon aria-hidden className="size-4 text-tertiary" />
              {t(`download.group.${category}`)}
            </h4>
            <ul className="mt-1 divide-y divide-line border-line border-y">
              {assets.map((asset) => (
                <AssetRow key={asset.name} asset={asset} tag={tag} selectedMirror={mirror} />
              ))}
            </ul>
          </section>
        )
      })}
      {DOCKER_RUN_COMMAND && <ContainerCommand />}
    </>
  )
}

/**
 * Without selectedMirror, the direct download was chosen.
 */
interface AssetRowProps {
  asset: ReleaseAsset
  tag: string
  selectedMirror?: DownloadMirror
}

/**
 * Shows one file with its size and download link. A size of 0 is left out instead of being shown
 * as a number.
 */
function AssetRow({ asset: { name, size, browserDownloadUrl }, tag, selectedMirror }: AssetRowProps) {
  const { t } = useTranslation()
  // Decided per file, as a mirror needn't serve all of them. If one was selected but none is found
  // for this file, the row shows the fallback note, the link is built without a mirror and the
  // button carries the plain label.
  const mirror = findMirror(name, selectedMirror)
  return (
    <li className="flex items-center gap-3 py-2.5">
      <div className="min-w-0 flex-1">
        <p title={name} className="truncate font-mono text-sm">
          {name}
        </p>
        <p className="text-tertiary text-xs">
          {size > 0 && formatBytes(size, { wholeFrom: 100, largestUnit: 'GB' })}
          {selectedMirror && !mirror && (
            <span title={t('download.mirrorFallbackHint')} className="ml-2 text-warning">
              {t('download.mirrorFallback')}
            </span>
          )}
        </p>
      </div>
      <a
        href={buildMirrorDownloadUrl(browserDownloadUrl, name, tag, mirror)}
        download
        target="_blank"
        rel="noopener noreferrer"
        aria-label={`${t('download.btnDownload')} ${name}`}
        data-variant="outline"
        data-size="sm"
        className="ui-button shrink-0"
      >
        <Download />
        {t(mirror ? 'download.btnAccelerated' : 'download.btnDownload')}
      </a>
    </li>
  )
}

/**
 * Lists the direct download first, then the configured mirrors. Those of kind 'repository' are
 * marked as being for small files only. The parent renders this only if there are mirrors and
 * keeps the selected id.
 */
function MirrorChoice({ value, onChange }: { value: string; onChange(id: string): void }) {
  const { t } = useTranslation()
  return (
    <div className="py-3">
      <p className="mb-2 flex gap-2 text-sm text-tertiary">
        <Info className="size-4 shrink-0" />
        {t('download.proxyTip')}
      </p>
      <SegmentedChoice
        label={t('download.btnAccelerated')}
        value={value}
        options={[
          { value: '', label: t('download.direct') },
          ...DOWNLOAD_MIRRORS.map(({ id, label, kind }) => ({
            value: id,
            label: kind === 'repository' ? `${label} ⭐${t('download.mirrorSmallOnly')}` : label,
          })),
        ]}
        onChange={onChange}
      />
    </div>
  )
}

/**
 * Shows the command in one line that scrolls sideways, so it is never wrapped. The button copies
 * the same constant that is displayed, and its icon and label change while isCopied is set.
 */
function ContainerCommand() {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopy()
  return (
    <SettingsSection title={t('download.dockerTitle')} description={t('download.dockerDesc')}>
      <div className="flex items-center gap-2 py-3">
        <code className="min-w-0 flex-1 overflow-x-auto whitespace-nowrap rounded-card bg-pm-code-bg px-3 py-2 text-sm">
          {DOCKER_RUN_COMMAND}
        </code>
        <Button variant="outline" icon={isCopied ? <Check /> : <Copy />} onClick={() => void copy(DOCKER_RUN_COMMAND)}>
          {t(isCopied ? 'download.copied' : 'download.copy')}
        </Button>
      </div>
      <p className="py-3 text-sm text-tertiary">{t('download.dockerCnTip')}</p>
    </SettingsSection>
  )
}

/**
 * The default applies if no reason was given.
 */
function UnavailableReason({ reason = 'unavailable' }: { reason?: string }) {
  const { t } = useTranslation()
  // Only these three reasons have a translation. Any other text, including the default
  // 'unavailable', is shown as it is. A new translated reason has to be added both here and to the
  // texts.
  const hasTranslation = reason === 'timeout' || reason === 'unreachable' || reason === 'unreadable'
  return hasTranslation ? t(`download.reason.${reason}`) : reason
}

/**
 * Opens the page in a new tab. noopener keeps that page from reaching this window through
 * window.opener, and noreferrer keeps the app's address out of the request.
 */
function PageLink({ href, children }: { href: string; children: ReactNode }) {
  return (
    <a
      href={href}
      target="_blank"
      rel="noopener noreferrer"
      className="flex items-center gap-1 text-accent-strong hover:underline"
    >
      {children}
      <ExternalLink className="size-3.5" />
    </a>
  )
}
