/*
 * Shows one switch for each entry of WORKSPACE_FEATURE_TABLE and saves a change at once. The
 * values live in the parent: a toggle goes to setFeatures first and then to the server, and the
 * answer or a failure corrects that one key. After a success the server's full set is announced as
 * an event. Users who are not the owner see the switches disabled.
 */
import clsx from 'clsx'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { WorkspaceFeatures } from '@/api/routes/accounts'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { Switch } from '@/ui/Switch'
import { WORKSPACE_FEATURE_TABLE } from './texts'
import './texts'

interface FeatureListProps {
  workspaceId: string
  features: WorkspaceFeatures | null
  isOwner: boolean
  /**
   * Takes a function of the current features, since several saves may be under way and a copy from
   * an earlier render would undo the other changes.
   */
  setFeatures(change: (features: WorkspaceFeatures) => WorkspaceFeatures): void
  onRetry(): void
}

export function FeatureList({ workspaceId, features, isOwner, setFeatures, onRetry }: FeatureListProps) {
  const { t } = useTranslation()
  /** A failure resets only this switch, since others may have been changed meanwhile. */
  const switchFeature = async (key: keyof WorkspaceFeatures, isOn: boolean) => {
    // Shown before the server has answered, so that the switch reacts at once.
    setFeatures((before) => ({ ...before, [key]: isOn }))
    try {
      const updated = await api.updateWorkspaceFeatures(workspaceId, { [key]: isOn }, 'one value')
      // Takes one key from the answer, whose other keys may be older than a switch changed in the
      // meantime.
      setFeatures((before) => ({ ...before, [key]: updated[key] }))
      // A failed save skips this, so listeners hear of saved values alone.
      announce('sorna:workspace-features-changed', { workspaceId, features: updated })
    } catch (error) {
      // The row passes the opposite of the shown value, so !isOn is the value before the click:
      // off, switched on, failed gives off again.
      setFeatures((before) => ({ ...before, [key]: !isOn }))
      toast.error(messageOf(error, t('workspaceManage.saveFailed')))
    }
  }

  // Past this check features is set, which the rows need to read features[key].
  if (!features) {
    const retry = <Button onClick={onRetry}>{t('workspaceManage.retry')}</Button>
    return <EmptyState failed title={t('workspaceManage.featuresMissing')} action={retry} />
  }
  return (
    <>
      <p className="text-secondary text-sm">
        {t('workspaceManage.featuresNote')}
        {!isOwner && t('workspaceManage.onlyOwner')}
      </p>
      <ul className="mt-2 divide-y divide-line">
        {WORKSPACE_FEATURE_TABLE.map(({ key, label, description }) => (
          <WorkspaceFeatureSwitch
            key={key}
            label={t(label)}
            description={t(description)}
            isOn={features[key]}
            disabled={!isOwner}
            onToggle={() => void switchFeature(key, !features[key])}
          />
        ))}
      </ul>
    </>
  )
}

interface WorkspaceFeatureSwitchProps {
  label: string
  description: string
  isOn: boolean
  disabled: boolean
  onToggle(): void
}

/**
 * Keeps no state of its own: isOn comes from the parent's features, so a reset after a failure
 * also moves the switch back. The id joins the label to the switch.
 */
function WorkspaceFeatureSwitch({ label, description, isOn, disabled, onToggle }: WorkspaceFeatureSwitchProps) {
  const { t } = useTranslation()
  const id = useId()
  return (
    <li
      title={disabled ? t('workspaceManage.ownerOnly') : undefined}
      className={clsx('flex items-center gap-4 py-3', disabled && 'opacity-60')}
    >
      <label htmlFor={id} className="min-w-0 flex-1">
        <span className="block font-medium">{label}</span>
        <span className="block text-sm text-tertiary">{description}</span>
      </label>
      <Switch id={id} checked={isOn} disabled={disabled} onCheckedChange={onToggle} />
    </li>
  )
}
