import { TriangleAlert } from 'lucide-react'
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { t } from '@/i18n'
import { EmptyState } from '@/ui/EmptyState'
import './texts'

/** Keeps other panels usable if one fails. Each tab has its own boundary, so reopening a tab tries again. */
export class SettingsPanelErrorBoundary extends Component<{ children: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    console.error('[SettingsModal] panel render failed:', error, componentStack)
  }

  override render() {
    if (!this.state.hasFailed) return this.props.children
    return (
      <EmptyState
        icon={<TriangleAlert />}
        title={t('settings.panelLoadFailed')}
        description={t('settings.panelLoadFailedHint')}
      />
    )
  }
}
