import { TriangleAlert } from 'lucide-react'
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { t } from '@/i18n'
import { EmptyState } from '@/ui/EmptyState'
import './texts'

/** One broken panel leaves the others usable. Each tab has a boundary of its own, so coming back is a new try. */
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
