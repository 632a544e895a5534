import clsx from 'clsx'
import { CircleCheck, RefreshCw, TriangleAlert } from 'lucide-react'
import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react'
import { api } from '@/api'
import {
  type SystemUpdateJob,
  type SystemUpdatePreflight,
  type SystemUpdateStatus,
  systemUpdate,
} from '@/api/systemUpdate'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { formatClockSeconds } from '@/lib/formatDate'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { Spinner } from '@/ui/Spinner'
import { useCurrentUser } from '../useCurrentUser'
import { SudoPasswordDialog } from './SudoPasswordDialog'
import { isInProgress, messageOf, serverUpgrade } from './serverUpgrade'
import { formatBinarySize, shortenDigest, systemUpdatePhaseLabel } from './upgradeTexts'

const texts = {
  title: ['Docker 服务端在线升级', 'Upgrade of the server'],
  refresh: ['刷新升级状态', 'Load again'],
  loading: ['读取部署状态…', 'Reading how the server runs…'],
  deployment: ['部署类型', 'Runs as'],
  image: ['镜像 Tag', 'Image'],
  digest: ['当前 Digest', 'Digest'],
  agent: ['更新代理', 'Update agent'],
  connected: ['已连接', 'Connected'],
  unreachable: ['不可达', 'Out of reach'],
  off: ['未启用', 'None'],
  preflight: ['预检并备份，准备升级到 v', 'Check, make a backup and prepare the upgrade to v'],
  upToDate: [
    '当前实例已运行目标镜像 Digest，无需重复升级。',
    'This server runs that very image already. There is nothing to upgrade.',
  ],
  health: ['容器健康：', 'Health: '],
} as const

/** What the administrator's password is asked for. */
type Action = (sudoToken: string) => Promise<void>

/** For administrators: nobody else may know how the server runs. */
export function SystemUpdatePanel() {
  return useCurrentUser()?.role === 'admin' && <Panel />
}

function Panel() {
  const { text } = useInlineTexts(texts)
  const { status, isForbidden, error, job } = useSyncExternalStore(serverUpgrade.subscribe, serverUpgrade.getState)
  const [isBusy, setBusy] = useState(false)
  const [preflight, setPreflight] = useState<SystemUpdatePreflight | null>(null)
  const [waiting, setWaiting] = useState<Action | null>(null)
  useEffect(() => void serverUpgrade.load(), [])
  if (isForbidden) return null

  const run = async (work: () => Promise<void>) => {
    setBusy(true)
    serverUpgrade.showError('')
    await work().catch((failure) => serverUpgrade.showError(messageOf(failure)))
    setBusy(false)
  }
  const ask = (action: Action) => setWaiting(() => (sudoToken: string) => run(() => action(sudoToken)))
  const target = status?.latest?.version
  const isRunning = job !== null && isInProgress(job)

  const prepare = (version: string) =>
    ask(async (sudoToken) => {
      setPreflight(null)
      const result = await systemUpdate.preflight(version, sudoToken)
      if (!result.noOp) return setPreflight(result)
      serverUpgrade.showError(text('upToDate'))
      await serverUpgrade.load()
    })
  const apply = ({ preflightId, currentVersion, targetVersion }: SystemUpdatePreflight, confirmVersion: string) => {
    if (!preflightId || !currentVersion || !targetVersion) return
    const order = { preflightId, currentVersion, targetVersion, confirmVersion }
    ask(async (sudoToken) => serverUpgrade.follow(await systemUpdate.apply(order, sudoToken)))
  }
  const cancel = ({ id }: SystemUpdateJob) =>
    ask(async (sudoToken) => serverUpgrade.follow(await systemUpdate.cancel(id, sudoToken)))

  return (
    <section data-sorna-docker-update="" className="flex flex-col gap-3 border-line border-t px-4 py-3">
      <header className="flex items-center">
        <h4 className="flex-1 font-medium text-primary">{text('title')}</h4>
        <IconButton label={text('refresh')} disabled={isBusy || isRunning} onClick={() => void run(serverUpgrade.load)}>
          <RefreshCw className={clsx(isBusy && 'animate-spin')} />
        </IconButton>
      </header>
      {!status && !error && (
        <p role="status" className="flex items-center gap-2 text-tertiary">
          <Spinner className="size-3.5" />
          {text('loading')}
        </p>
      )}
      {status && <Facts status={status} />}
      {status?.canPreflight && target && !preflight && !isRunning && (
        <Button className="self-start" busy={isBusy} onClick={() => prepare(target)}>
          {text('preflight') + target}
        </Button>
      )}
      {status && !status.canPreflight && !isRunning && <Guidance status={status} />}
      {preflight && !isRunning && (
        <Confirmation
          preflight={preflight}
          isBusy={isBusy}
          onCancel={() => setPreflight(null)}
          onConfirm={(typed) => apply(preflight, typed)}
        />
      )}
      {job && <Job job={job} isBusy={isBusy} onCancel={() => cancel(job)} />}
      {status?.updater?.available && status.current?.health && (
        <p className="text-sm text-tertiary">
          Schema {status.current.schemaVersion}/{status.current.codeSchemaVersion} · {text('health')}
          {status.current.health}
        </p>
      )}
      {error && (
        <p role="alert" className="break-words text-danger text-sm">
          {error}
        </p>
      )}
      {waiting && <PasswordQuestion action={waiting} onDone={() => setWaiting(null)} />}
    </section>
  )
}

function PasswordQuestion({ action, onDone }: { action: Action; onDone(): void }) {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const submit = async (password: string) => {
    setBusy(true)
    setError('')
    try {
      const { sudoToken } = await api.requestSudoToken(password)
      onDone()
      void action(sudoToken)
    } catch (failure) {
      setError(messageOf(failure))
      setBusy(false)
    }
  }
  return <SudoPasswordDialog busy={isBusy} error={error} onClose={onDone} onSubmit={submit} />
}

function Facts({ status: { deployment, current, updater } }: { status: SystemUpdateStatus }) {
  const { text } = useInlineTexts(texts)
  const agent = updater?.available ? 'connected' : updater?.configured ? 'unreachable' : 'off'
  return (
    <List>
      <Fact name={text('deployment')}>{deployment?.label}</Fact>
      <Fact name={text('image')}>{current?.image || '—'}</Fact>
      <Fact name={text('digest')}>{shortenDigest(current?.digest)}</Fact>
      <Fact name={text('agent')}>{text(agent)}</Fact>
    </List>
  )
}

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

const confirmationTexts = {
  title: ['预检通过，等待最终确认', 'Everything is ready for the upgrade'],
  from: ['将从 v', 'From v'],
  to: [' 升级到 v', ' to v'],
  rest: [
    '。失败时自动恢复旧镜像，但不会自动覆盖数据库；完整备份会保留。',
    '. If it fails, the old image comes back by itself, but not the old database. The full backup stays.',
  ],
  digest: ['目标 Digest', 'New digest'],
  architecture: ['架构', 'Architecture'],
  size: ['目标镜像大小', 'Size of the image'],
  backup: ['升级前备份', 'Backup'],
  backupSize: ['备份大小', 'Size of the backup'],
  understood: [
    '我理解数据库迁移兼容性目前无法自动证明，自动回滚仅恢复旧镜像，必要时需使用升级前备份人工恢复数据。',
    'I understand that going back by itself restores the old image only. If the database has changed by then, I have to restore it from the backup.',
  ],
  type: ['输入 ', 'Type '],
  toConfirm: [' 确认升级', ' to confirm'],
  cancel: ['取消', 'Cancel'],
  apply: ['立即升级', 'Upgrade now'],
} as const

interface ConfirmationProps {
  preflight: SystemUpdatePreflight
  isBusy: boolean
  onCancel(): void
  onConfirm(typedVersion: string): void
}

function Confirmation({ preflight, isBusy, onCancel, onConfirm }: ConfirmationProps) {
  const { text } = useInlineTexts(confirmationTexts)
  const [typed, setTyped] = useState('')
  const [isUnderstood, setUnderstood] = useState(false)
  const { preflightId, currentVersion, targetVersion = '', updater, backup, warnings } = preflight
  const placeholder = text('type') + targetVersion + text('toConfirm')
  return (
    <div className="flex flex-col gap-3 rounded-card border border-line bg-surface p-3.5">
      <h5 className="font-medium text-primary">{text('title')}</h5>
      <p className="text-secondary">{text('from') + currentVersion + text('to') + targetVersion + text('rest')}</p>
      <List>
        <Fact name={text('digest')}>{shortenDigest(updater?.targetDigest)}</Fact>
        <Fact name={text('architecture')}>{updater?.architecture}</Fact>
        <Fact name={text('size')}>{formatBinarySize(updater?.imageSize)}</Fact>
        <Fact name={text('backup')} title={backup?.filename}>
          {backup?.filename || '—'}
        </Fact>
        <Fact name={text('backupSize')}>{formatBinarySize(backup?.size)}</Fact>
      </List>
      {warnings?.map(({ code, message }) => (
        <p key={code} className="text-warning">
          • {message}
        </p>
      ))}
      <Checkbox checked={isUnderstood} onCheckedChange={setUnderstood} label={text('understood')} />
      <Input
        value={typed}
        onChange={(event) => setTyped(event.target.value.trim())}
        placeholder={placeholder}
        aria-label={placeholder}
        autoComplete="off"
        spellCheck={false}
      />
      <footer className="flex justify-end gap-2">
        <Button variant="ghost" disabled={isBusy} onClick={onCancel}>
          {text('cancel')}
        </Button>
        <Button
          busy={isBusy}
          disabled={!preflightId || typed !== targetVersion || !isUnderstood}
          onClick={() => onConfirm(typed)}
        >
          {text('apply')}
        </Button>
      </footer>
    </div>
  )
}

const jobTexts = {
  cancel: ['安全取消', 'Cancel safely'],
  lost: [
    '主服务正在重建，连接暂时中断；页面会继续轮询独立更新代理。',
    'The server is being exchanged, and can’t be reached for a while. This page goes on asking.',
  ],
  rolledBack: [
    '旧镜像已恢复。升级前完整备份仍保留；数据未被自动恢复。',
    'The old image is back. The full backup is still there; data were not restored.',
  ],
} as const

const newestLines = 18

function Job({ job, isBusy, onCancel }: { job: SystemUpdateJob; isBusy: boolean; onCancel(): void }) {
  const { text } = useInlineTexts(jobTexts)
  const { isConnectionLost } = useSyncExternalStore(serverUpgrade.subscribe, serverUpgrade.getState)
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
          <Button variant="outline" size="sm" disabled={isBusy} onClick={onCancel}>
            {text('cancel')}
          </Button>
        )}
      </header>
      {isRunning && isConnectionLost && <p className="text-warning">{text('lost')}</p>}
      {job.error && <p className="break-words text-danger">{job.error}</p>}
      {job.phase === 'rolled_back' && <p className="text-secondary">{text('rolledBack')}</p>}
      {job.logs && job.logs.length > 0 && (
        <ol className="max-h-48 overflow-y-auto font-mono text-sm text-tertiary">
          {job.logs.slice(-newestLines).map(({ at, level, message }, index) => (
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

const List = ({ children }: { children: ReactNode }) => (
  <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-1 text-sm">{children}</dl>
)

function Fact({ name, title, children }: { name: string; title?: string | undefined; children: ReactNode }) {
  return (
    <>
      <dt className="text-tertiary">{name}</dt>
      <dd className="truncate text-secondary" title={title}>
        {children}
      </dd>
    </>
  )
}
