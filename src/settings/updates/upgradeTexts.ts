import { inlineText } from '@/i18n/inlineTexts'
import { formatBytes } from '@/lib/formatBytes'

const phases: Record<string, readonly [zh: string, en: string]> = {
  queued: ['等待执行', 'Waiting to begin'],
  preparing_replacement: ['重新校验镜像', 'Verifying the image again'],
  entering_maintenance: ['准备短暂维护', 'Preparing a short maintenance'],
  stopping_container: ['停止旧容器', 'Stopping the old container'],
  replacing_container: ['创建新容器', 'Creating the new container'],
  waiting_health: ['等待健康检查', 'Waiting for the health check'],
  verifying_version: ['验证服务端版本', 'Verifying the server’s version'],
  observing_stability: ['稳定性观察', 'Watching whether it runs steadily'],
  completed: ['升级完成', 'Upgraded'],
  cancelled: ['已取消', 'Cancelled'],
  failed_before_replace: ['升级失败（旧容器未受影响）', 'The upgrade failed; the old container was not touched'],
  failed_after_replace: ['新容器失败', 'The new container failed'],
  rolling_back_image: ['正在回滚镜像', 'Going back to the old image'],
  restoring_previous_container: ['恢复旧容器', 'Bringing the old container back'],
  verifying_rollback: ['验证回滚结果', 'Verifying the way back'],
  rolled_back: ['已恢复旧镜像', 'The old image is back'],
  rollback_failed: ['自动回滚失败', 'Going back by itself failed'],
  interrupted: ['任务被中断', 'The upgrade was interrupted'],
}

export function systemUpdatePhaseLabel(phase: string): string {
  const label = phases[phase]
  return label ? inlineText(label) : phase
}

/** Of a reference with its image's name, the digest alone. */
export function shortenDigest(reference: string | undefined): string {
  if (!reference) return '—'
  const digest = reference.split('@')[1] ?? reference
  return digest.length > 24 ? `${digest.slice(0, 18)}…${digest.slice(-6)}` : digest
}

export function formatBinarySize(bytes: number | undefined): string {
  if (!bytes || bytes < 1) return inlineText(['未知', 'unknown'])
  return formatBytes(bytes, { wholeFrom: 10 }).replace(/([KMGT])B$/, '$1iB')
}
