/*
 * Lets an administrator update the server from the settings: show the status, prepare a version,
 * confirm it and follow the job. Status, job and errors live in the shared `systemUpdateState`,
 * while the result of the preparation is kept in the panel and is lost when it unmounts.
 * Preparing, applying and cancelling first obtain a sudo token; loading the status doesn't. What
 * is shown follows from the state: a running job hides the preparation, the guidance and the
 * confirmation.
 */
import clsx from 'clsx'
import { CircleCheck, RefreshCw, TriangleAlert } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  type SystemUpdateJob,
  type SystemUpdatePreflight,
  type SystemUpdateStatus,
  systemUpdate,
} from '@/api/systemUpdate'
import { messageOf } from '@/lib/errors'
import { formatClockSeconds } from '@/lib/formatDate'
import { useObservableValue } from '@/lib/observableValue'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { Spinner } from '@/ui/Spinner'
import { useTabSudo } from '../admin/useTabSudo'
import { useCurrentUser } from '../useCurrentUser'
import { isInProgress, systemUpdateState } from './systemUpdateState'
import { formatBinarySize, shortenDigest, systemUpdatePhaseLabel } from './systemUpdateTexts'
import '../texts'

const maxLogLines = 18

/** Only for administrators. */
export function SystemUpdatePanel() {
  // The panel is a component of its own so that its hooks, and with them the request for the
  // status, don't run for other users or before the user is known.
  return useCurrentUser()?.role === 'admin' && <Panel />
}

/** Requires the administrator's password. */
type Action = (sudoToken: string) => Promise<void>

/**
 * Control passes from `prepare` to the confirmation to `apply`, and from there to the job's
 * progress. The preparation survives a running job, only hidden, so the confirmation is back once
 * the job has ended, unless the panel was unmounted.
 */
function Panel() {
  const { t } = useTranslation()
  const { status, isForbidden, error, job } = useObservableValue(systemUpdateState)
  const [isBusy, setBusy] = useState(false)
  const [preflight, setPreflight] = useState<SystemUpdatePreflight | null>(null)
  const [withTabSudo, sudoPrompt] = useTabSudo({
    title: t('sudoPassword.title'),
    description: t('sudoPassword.text'),
    label: t('sudoPassword.placeholder'),
    action: t('sudoPassword.submit'),
  })
  // `void` drops the promise, because React takes what an effect returns for its cleanup function.
  useEffect(() => void systemUpdateState.load(), [])
  // Has to stay below the hooks: React needs the same hooks in the same order on each render, and
  // this value can change between renders.
  if (isForbidden) return null

  // Runs one piece of work with the buttons busy. The old error is removed first, and a rejection
  // ends up as the new one instead of being thrown, so that the last line is reached and the
  // buttons become usable again.
  const run = async (work: () => Promise<void>) => {
    setBusy(true)
    systemUpdateState.showError('')
    await work().catch((error) => systemUpdateState.showError(messageOf(error)))
    setBusy(false)
  }

  // The password comes first: `run` starts when the hook calls back with a token, so the panel
  // isn't busy on account of this action before that. The actions share this path, and each one
  // requests a new token.
  const withPassword = (action: Action) =>
    void withTabSudo((sudoToken) => run(() => action(sudoToken)), { needsNewToken: true })
  // Undefined until the status has been loaded and names a latest version; without it there is no
  // button to prepare an update.
  const target = status?.latest?.version
  // A finished job is still shown but doesn't count as running, so that another update can be
  // prepared below it.
  const isRunning = job !== null && isInProgress(job)

  const prepare = (version: string) =>
    withPassword(async (sudoToken) => {
      // Drops the former result before the request. If the request fails, no confirmation for an
      // earlier preparation is left to be applied.
      setPreflight(null)
      const result = await systemUpdate.preflight(version, sudoToken)
      // With `noOp` there is nothing to confirm. The user is told in the line that otherwise shows
      // errors, and the status is loaded again.
      if (!result.noOp) {
        setPreflight(result)
        return
      }
      systemUpdateState.showError(t('systemUpgrade.upToDate'))
      await systemUpdateState.load()
    })

  // Takes the versions from the preparation rather than from the status, so the request names what
  // the user has confirmed even if the status has changed since.
  const apply = ({ preflightId, currentVersion, targetVersion }: SystemUpdatePreflight, confirmVersion: string) => {
    // The type allows these fields to be absent. An incomplete preparation ends here, before a
    // password is requested.
    if (!preflightId || !currentVersion || !targetVersion) return
    // The typed version is sent along with the target, not just compared in the form.
    const request = { preflightId, currentVersion, targetVersion, confirmVersion }
    withPassword(async (sudoToken) => systemUpdateState.trackJob(await systemUpdate.apply(request, sudoToken)))
  }

  // Like `apply`, hands the job from the answer to the shared state, so the progress below shows
  // the result of the cancellation request.
  const cancel = ({ id }: SystemUpdateJob) =>
    withPassword(async (sudoToken) => systemUpdateState.trackJob(await systemUpdate.cancel(id, sudoToken)))
  return (
    <section data-sorna-docker-update className="flex flex-col gap-3 border-line border-t px-4 py-3">
      <header className="flex items-center">
        <h4 className="flex-1 font-medium text-primary">{t('systemUpgrade.title')}</h4>
        <IconButton
          label={t('systemUpgrade.refresh')}
          disabled={isBusy || isRunning}
          onClick={() => void run(systemUpdateState.load)}
        >
          <RefreshCw className={clsx(isBusy && 'animate-spin')} />
        </IconButton>
      </header>
      {!status && !error && (
        <p role="status" className="flex items-center gap-2 text-tertiary">
          <Spinner className="size-3.5" />
          {t('systemUpgrade.loading')}
        </p>
      )}
      {status && <StatusDetails status={status} />}
      {status?.canPreflight && target && !preflight && !isRunning && (
        <Button busy={isBusy} onClick={() => prepare(target)} className="self-start">
          {t('systemUpgrade.preflight', { target })}
        </Button>
      )}
      {status && !status.canPreflight && !isRunning && <Guidance status={status} />}
      {preflight && !isRunning && (
        <Confirmation
          preflight={preflight}
          busy={isBusy}
          onCancel={() => setPreflight(null)}
          onConfirm={(typed) => apply(preflight, typed)}
        />
      )}
      {job && <JobProgress job={job} busy={isBusy} onCancel={() => cancel(job)} />}
      {status?.updater?.available && status.current?.health && (
        <p className="text-sm text-tertiary">
          Schema {status.current.schemaVersion}/{status.current.codeSchemaVersion} · {t('systemUpgrade.health')}
          {status.current.health}
        </p>
      )}
      <ErrorLine text={error} />
      {sudoPrompt}
    </section>
  )
}

/**
 * Parts of the status may be absent, hence the optional access: a status without an updater counts
 * as switched off.
 */
function StatusDetails({ status: { deployment, current, updater } }: { status: SystemUpdateStatus }) {
  const { t } = useTranslation()
  // The order matters: an available agent is connected whatever `configured` says. One that is
  // configured but not available is unreachable, and one that is neither is off.
  const agent = updater?.available ? 'connected' : updater?.configured ? 'unreachable' : 'off'
  return (
    <DetailList>
      <Detail name={t('systemUpgrade.deployment')}>{deployment?.label}</Detail>
      <Detail name={t('systemUpgrade.image')}>{current?.image || '—'}</Detail>
      <Detail name={t('systemUpgrade.digest')}>{shortenDigest(current?.digest)}</Detail>
      <Detail name={t('systemUpgrade.agent')}>{t(`systemUpgrade.${agent}`)}</Detail>
    </DetailList>
  )
}

/**
 * Takes the place of the preparation button when the server can't prepare an update itself. The
 * title, the blockers and the steps come from the status as finished text; only the icon is chosen
 * here. One click on a step selects it whole for copying.
 */
function Guidance({ status: { updateAvailable, manualGuidance, blockers } }: { status: SystemUpdateStatus }) {
  return (
    <div className="flex flex-col gap-2">
      <p className="flex items-center gap-2 font-medium text-primary">
        {updateAvailable ? (
          <TriangleAlert className="size-4 text-warning" />
        ) : (
          <CircleCheck className="size-4 text-success" />
        )}
        {manualGuidance?.title}
      </p>
      {blockers?.map(({ code, message }) => (
        <p key={code} className="text-secondary">
          {message}
        </p>
      ))}
      <ol className="flex flex-col gap-1">
        {manualGuidance?.steps?.map((step) => (
          <li key={step}>
            <code className="block select-all whitespace-pre-wrap break-all rounded-button bg-surface px-2.5 py-1.5 font-mono text-sm">
              {step}
            </code>
          </li>
        ))}
      </ol>
    </div>
  )
}

interface ConfirmationProps {
  preflight: SystemUpdatePreflight
  busy: boolean
  onCancel(): void
  onConfirm(typedVersion: string): void
}

/**
 * Guards the update with two hurdles, a checkbox and the typed version. Both are local state, so
 * they start empty again whenever the confirmation is mounted anew.
 */
function Confirmation({ preflight, busy, onCancel, onConfirm }: ConfirmationProps) {
  const { t } = useTranslation()
  // Trimmed on input and then compared exactly: for the target 2.4.0, " 2.4.0 " is accepted, but
  // "v2.4.0" is not.
  const [typedVersion, setTypedVersion] = useState('')
  const [isUnderstood, setUnderstood] = useState(false)
  // The default keeps the word "undefined" out of the texts that are joined below.
  const { preflightId, currentVersion, targetVersion = '', updater, backup, warnings } = preflight
  const placeholder = t('upgradeConfirmation.type') + targetVersion + t('upgradeConfirmation.toConfirm')
  return (
    <div className="flex flex-col gap-3 rounded-card border border-line bg-surface p-3.5">
      <h5 className="font-medium text-primary">{t('upgradeConfirmation.title')}</h5>
      <p className="text-secondary">
        {t('upgradeConfirmation.from') +
          currentVersion +
          t('upgradeConfirmation.to') +
          targetVersion +
          t('upgradeConfirmation.rest')}
      </p>
      <DetailList>
        <Detail name={t('upgradeConfirmation.digest')}>{shortenDigest(updater?.targetDigest)}</Detail>
        <Detail name={t('upgradeConfirmation.architecture')}>{updater?.architecture}</Detail>
        <Detail name={t('upgradeConfirmation.size')}>{formatBinarySize(updater?.imageSize)}</Detail>
        <Detail name={t('upgradeConfirmation.backup')} title={backup?.filename}>
          {backup?.filename || '—'}
        </Detail>
        <Detail name={t('upgradeConfirmation.backupSize')}>{formatBinarySize(backup?.size)}</Detail>
      </DetailList>
      {warnings?.map(({ code, message }) => (
        <p key={code} className="text-warning">
          • {message}
        </p>
      ))}
      <Checkbox checked={isUnderstood} label={t('upgradeConfirmation.understood')} onCheckedChange={setUnderstood} />
      <Input
        value={typedVersion}
        placeholder={placeholder}
        aria-label={placeholder}
        autoComplete="off"
        spellCheck={false}
        onChange={(event) => setTypedVersion(event.target.value.trim())}
      />
      <footer className="flex justify-end gap-2">
        <DialogActions
          onCancel={onCancel}
          busy={busy}
          disabled={!preflightId || typedVersion !== targetVersion || !isUnderstood}
          onClick={() => onConfirm(typedVersion)}
        >
          {t('upgradeConfirmation.apply')}
        </DialogActions>
      </footer>
    </div>
  )
}

/**
 * Shows a running job as well as a finished one. Running gives the spinner, `completed` the check
 * mark, and any other end the warning sign, a cancelled or rolled back job included.
 */
function JobProgress({ job, busy, onCancel }: { job: SystemUpdateJob; busy: boolean; onCancel(): void }) {
  const { t } = useTranslation()
  // Read from the shared state rather than passed in. It matters only during a job: after the end,
  // a lost connection is no longer mentioned.
  const { isConnectionLost } = useObservableValue(systemUpdateState)
  const isRunning = isInProgress(job)
  return (
    <div className="flex flex-col gap-2 rounded-card border border-line bg-surface p-3.5">
      <header className="flex items-center gap-2">
        {isRunning && <Spinner className="size-4" />}
        {!isRunning && job.status === 'completed' && <CircleCheck className="size-4 text-success" />}
        {!isRunning && job.status !== 'completed' && <TriangleAlert className="size-4 text-warning" />}
        <p role="status" className="flex-1 font-medium text-primary">
          {systemUpdatePhaseLabel(job.phase)}
        </p>
        {isRunning && job.cancellable && (
          <Button size="sm" variant="outline" disabled={busy} onClick={onCancel}>
            {t('upgradeJob.cancel')}
          </Button>
        )}
      </header>
      {isRunning && isConnectionLost && <p className="text-warning">{t('upgradeJob.lost')}</p>}
      {job.error && <p className="break-words text-danger">{job.error}</p>}
      {job.phase === 'rolled_back' && <p className="text-secondary">{t('upgradeJob.rolledBack')}</p>}
      {job.logs && job.logs.length > 0 && (
        <ol className="max-h-48 overflow-y-auto font-mono text-sm text-tertiary">
          {job.logs.slice(-maxLogLines).map(({ at, level, message }, index) => (
            <li
              // biome-ignore lint/suspicious/noArrayIndexKey: lines have nothing else to tell them apart
              key={index}
              className={clsx(level === 'error' && 'text-danger', level === 'warn' && 'text-warning')}
            >
              {formatClockSeconds(at)} {message}
            </li>
          ))}
        </ol>
      )}
    </div>
  )
}

function DetailList({ children }: { children: ReactNode }) {
  return <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-1 text-sm">{children}</dl>
}

/**
 * Returns a fragment because term and value must be direct children of the list, whose grid puts
 * them into its two columns. A wrapping element would take one cell for both.
 */
function Detail({ name, title, children }: { name: string; title?: string; children: ReactNode }) {
  return (
    <>
      <dt className="text-tertiary">{name}</dt>
      <dd title={title} className="truncate text-secondary">
        {children}
      </dd>
    </>
  )
}
