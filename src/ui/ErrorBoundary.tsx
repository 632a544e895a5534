import { TriangleAlert } from 'lucide-react'
import { Component, type ComponentType, type ErrorInfo, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from './Button'
import { EmptyState } from './EmptyState'

export interface ErrorFallbackProps {
  error: Error
  /** Renders the content again. */
  onRetry(): void
}

interface ErrorBoundaryProps {
  children: ReactNode
  /** A new value renders the content again after an error. */
  resetKey?: string
  /** Shown instead of the content. Default: a message with a retry button. */
  Failed?: ComponentType<ErrorFallbackProps>
}

interface ErrorBoundaryState {
  error: Error | null
  resetKey: string | undefined
}

/** Limits a rendering error to a part of the page. Every page and dialog has one. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state: ErrorBoundaryState = { error: null, resetKey: this.props.resetKey }

  static getDerivedStateFromError(error: unknown): Partial<ErrorBoundaryState> {
    return { error: error instanceof Error ? error : new Error(String(error)) }
  }

  static getDerivedStateFromProps({ resetKey }: ErrorBoundaryProps, state: ErrorBoundaryState) {
    return resetKey === state.resetKey ? null : { error: null, resetKey }
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    console.error('[ui] a part of the page failed:', error, componentStack)
  }

  private readonly retry = () => this.setState({ error: null })

  override render() {
    const { error } = this.state
    const { children, Failed = ErrorFallback } = this.props
    return error ? <Failed error={error} onRetry={this.retry} /> : children
  }
}

export function ErrorFallback({ onRetry }: ErrorFallbackProps) {
  const { t } = useTranslation()
  return (
    <div className="grid min-w-0 flex-1 place-items-center text-tertiary">
      <EmptyState
        failed
        icon={<TriangleAlert />}
        title={t('app.partFailed.title')}
        description={t('app.partFailed.text')}
        action={<Button onClick={onRetry}>{t('app.partFailed.retry')}</Button>}
      />
    </div>
  )
}
