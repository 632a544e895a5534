import { type TextKey, t } from '@/i18n'
import { formatBytes } from '@/lib/formatBytes'
import '../texts'

const phases: Record<string, TextKey> = {
  queued: 'upgradePhases.waitingToBegin',
  preparing_replacement: 'upgradePhases.verifyingImageAgain',
  entering_maintenance: 'upgradePhases.preparingShortMaintenance',
  stopping_container: 'upgradePhases.stoppingOldContainer',
  replacing_container: 'upgradePhases.creatingNewContainer',
  waiting_health: 'upgradePhases.waitingForHealthCheck',
  verifying_version: 'upgradePhases.verifyingServerSVersion',
  observing_stability: 'upgradePhases.watching',
  completed: 'upgradePhases.upgraded',
  cancelled: 'upgradePhases.cancelled',
  failed_before_replace: 'upgradePhases.failedBefore',
  failed_after_replace: 'upgradePhases.newContainerFailed',
  rolling_back_image: 'upgradePhases.goingBack',
  restoring_previous_container: 'upgradePhases.bringingOldContainerBack',
  verifying_rollback: 'upgradePhases.verifyingWayBack',
  rolled_back: 'upgradePhases.oldImageBack',
  rollback_failed: 'upgradePhases.goingBackFailed',
  interrupted: 'upgradePhases.upgradeWasInterrupted',
}

export function systemUpdatePhaseLabel(phase: string): string {
  const label = phases[phase]
  return label ? t(label) : phase
}

export function shortenDigest(reference: string | undefined): string {
  if (!reference) return '—'
  const digest = reference.split('@')[1] ?? reference
  return digest.length > 24 ? `${digest.slice(0, 18)}…${digest.slice(-6)}` : digest
}

export function formatBinarySize(bytes: number | undefined): string {
  if (!bytes || bytes < 1) return t('upgradePhases.unknown')
  return formatBytes(bytes, { wholeFrom: 10 }).replace(/([KMGT])B$/, '$1iB')
}
