import { CloudCog } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import type { AttachmentStorageConfig, AttachmentStorageStatus, RemoteStorageCheck } from '@/api/routes/admin'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { showConfirmDialog } from '@/shell/feedback'
import { failureText } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { TextField } from '@/ui/Field'
import { formatDataSize } from '../formatDataSize'
import { Block, type Message, Notice } from '../parts'
import { useSudoWrites } from '../useSudoWrites'

const texts = {
  title: ['附件存储', 'Where files lie'],
  text: [
    '附件默认保存在本机，也可以移到兼容 S3 的对象存储。移动在后台进行，期间照常可用。',
    'On this server’s disk, or in an S3-compatible bucket. Files move in the background and stay usable meanwhile.',
  ],
  mode: ['当前模式', 'Now'],
  bucketMode: ['对象存储', 'A bucket'],
  localMode: ['本地存储', 'This disk'],
  inDatabase: ['数据库附件', 'Files in all'],
  local: ['本地文件', 'On this disk'],
  folder: ['本地目录', 'Folder'],
  unit: [' 个 · ', ' · '],
  source: ['来源：', 'Settings from: '],
  settings: ['系统设置', 'this page'],
  env: ['环境变量', 'the environment'],
  usual: ['默认本地', 'none, files stay here'],
  enable: ['启用', 'Use this bucket'],
  secretKept: ['Secret 已保存，留空不修改', 'Stored; leave empty to keep it'],
  save: ['保存配置', 'Save'],
  saveAndTest: ['保存并测试', 'Save and test'],
  reset: ['恢复默认来源', 'Back to the default'],
  resetTitle: ['恢复附件存储默认来源', 'Back to the default?'],
  resetText: [
    '这会删除保存在数据库里的对象存储配置。之后系统会重新使用环境变量配置；如果没有环境变量，则回到本地附件存储。',
    'The settings entered here are deleted. Those of the environment count again; without any, all files come back to this disk.',
  ],
  saved: ['配置已保存。', 'Saved.'],
  tested: ['配置已保存，连接测试通过。', 'Saved, and the connection works.'],
  testFailed: ['连接测试失败', 'The test failed'],
  saveFailed: ['保存失败', 'Saving failed'],
  wasReset: [
    '已恢复默认来源。当前会使用环境变量配置；未配置环境变量时使用本地存储。',
    'The default counts again. Files move there by themselves.',
  ],
  remote: ['远端对象检查', 'Is everything in the bucket?'],
  remoteText: ['默认抽样检查 50 个数据库附件路径', 'Looks at a sample of 50 files'],
  check: ['检查远端', 'Check'],
  checkFailed: ['远端检查失败', 'The check failed'],
  missing: ['缺失: ', 'Missing: '],
  error: ['错误: ', 'Error: '],
  sudoTitle: ['管理员验证', 'Confirm with your password'],
  sudoText: [
    '保存或测试对象存储配置需要输入当前管理员密码。',
    'Changing where files lie needs the administrator’s password.',
  ],
  sudoPlaceholder: ['当前密码', 'Current password'],
  sudoConfirm: ['继续', 'Continue'],
  cancel: ['取消', 'Cancel'],
} as const

const mostNamed = 5

export function AttachmentStorageSection() {
  const { text, isChinese } = useInlineTexts(texts)
  const [status, setStatus] = useState<AttachmentStorageStatus | null>(null)
  const [config, setConfig] = useState<AttachmentStorageConfig | null>(null)
  const [secret, setSecret] = useState('')
  const [running, setRunning] = useState<'save' | 'test' | 'reset' | 'check' | null>(null)
  const [message, setMessage] = useState<Message | null>(null)
  const [check, setCheck] = useState<RemoteStorageCheck | null>(null)
  const write = useSudoWrites({
    title: text('sudoTitle'),
    description: text('sudoText'),
    placeholder: text('sudoPlaceholder'),
    confirmText: text('sudoConfirm'),
    cancelText: text('cancel'),
  })

  /** Without both there is nothing to show. */
  const load = useCallback(async () => {
    const storage = api.attachmentsAdmin
    try {
      const [state, settings] = await Promise.all([storage.getStorageStatus(), storage.getStorageConfig()])
      setStatus(state)
      setConfig(settings)
      setSecret('')
    } catch (error) {
      console.warn('The storage of files could not be read:', error)
    }
  }, [])
  useEffect(() => void load(), [load])
  if (!status || !config) return null

  const change = (fields: Partial<AttachmentStorageConfig>) => setConfig({ ...config, ...fields })

  const run = async (
    work: NonNullable<typeof running>,
    action: () => Promise<Message | null>,
    failed: 'saveFailed' | 'checkFailed' | 'testFailed',
  ) => {
    setRunning(work)
    setMessage(null)
    try {
      setMessage(await action())
    } catch (error) {
      setMessage({ kind: 'error', text: failureText(error, text(failed)) })
    }
    setRunning(null)
  }

  const save = (test: boolean) =>
    run(
      test ? 'test' : 'save',
      async () => {
        const { enabled, endpoint, bucket, accessKeyId, prefix } = config
        const region = config.region || 'auto'
        const settings = { enabled, endpoint, region, bucket, accessKeyId, prefix }
        const saved = await write((token) =>
          api.attachmentsAdmin.putStorageConfig({ ...settings, ...(secret && { secretAccessKey: secret }) }, token),
        )
        if (saved === 'cancelled') return null
        await load()
        if (!test) return { kind: 'ok', text: text('saved') }
        const tested = await write((token) => api.attachmentsAdmin.testStorageConfig(token))
        if (tested === 'cancelled') return null
        return tested.ok
          ? { kind: 'ok', text: text('tested') }
          : { kind: 'error', text: tested.error || text('testFailed') }
      },
      'saveFailed',
    )

  const reset = async () => {
    const isAgreed = await showConfirmDialog({
      title: text('resetTitle'),
      description: text('resetText'),
      confirmText: text('reset'),
      danger: true,
    })
    if (!isAgreed) return
    await run(
      'reset',
      async () => {
        if ((await write((token) => api.attachmentsAdmin.deleteStorageConfig(token))) === 'cancelled') return null
        await load()
        return { kind: 'ok', text: text('wasReset') }
      },
      'saveFailed',
    )
  }

  const checkRemote = () =>
    run(
      'check',
      async () => {
        setCheck(await api.attachmentsAdmin.checkRemoteStorage(50))
        return null
      },
      'checkFailed',
    )

  const { storage, db, local } = status
  const isBucket = storage.driver === 's3'
  const facts = [
    [text('mode'), text(isBucket ? 'bucketMode' : 'localMode')],
    ...(isBucket
      ? [
          ['Bucket', storage.bucket || '-'],
          ['Endpoint', storage.endpoint || '-'],
          ['Prefix', storage.prefix || '-'],
        ]
      : []),
    [text('inDatabase'), db.rows + text('unit') + formatDataSize(db.bytes)],
    [text('local'), local.files + text('unit') + formatDataSize(local.bytes)],
    [text('folder'), local.dir],
  ]
  const source = { settings: 'settings', env: 'env' }[config.source as string] ?? 'usual'
  return (
    <Block icon={<CloudCog />} title={text('title')} text={text('text')}>
      <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-1 text-sm">
        {facts.map(([label, value]) => (
          <div key={label} className="contents">
            <dt className="text-tertiary">{label}</dt>
            <dd className="min-w-0 tabular-nums [overflow-wrap:anywhere]">{value}</dd>
          </div>
        ))}
      </dl>
      <details className="group" open={isBucket || undefined}>
        <summary className="cursor-pointer text-secondary">
          {text('source') + text(source as 'settings' | 'env' | 'usual')}
        </summary>
        <div className="mt-3 flex flex-col gap-3">
          <Checkbox
            checked={config.enabled}
            onCheckedChange={(enabled) => change({ enabled })}
            label={text('enable')}
          />
          <div className="grid gap-3 sm:grid-cols-2">
            <TextField
              label="Endpoint"
              placeholder="https://s3.example.com"
              value={config.endpoint}
              onChange={(endpoint) => change({ endpoint })}
            />
            <TextField
              label="Bucket"
              placeholder="bucket"
              value={config.bucket}
              onChange={(bucket) => change({ bucket })}
            />
            <TextField
              label="Region"
              placeholder="auto"
              value={config.region}
              onChange={(region) => change({ region })}
            />
            <TextField
              label="Prefix"
              placeholder="prefix"
              value={config.prefix}
              onChange={(prefix) => change({ prefix })}
            />
            <TextField
              label="Access Key ID"
              autoComplete="off"
              value={config.accessKeyId}
              onChange={(accessKeyId) => change({ accessKeyId })}
            />
            <TextField
              label="Secret Access Key"
              type="password"
              autoComplete="new-password"
              placeholder={config.secretAccessKeySet ? text('secretKept') : ''}
              value={secret}
              onChange={setSecret}
            />
          </div>
          <div className="flex flex-wrap gap-2">
            <Button variant="outline" busy={running === 'save'} disabled={running !== null} onClick={() => save(false)}>
              {text('save')}
            </Button>
            <Button variant="outline" busy={running === 'test'} disabled={running !== null} onClick={() => save(true)}>
              {text('saveAndTest')}
            </Button>
            {config.source === 'settings' && (
              <Button variant="ghost" busy={running === 'reset'} disabled={running !== null} onClick={reset}>
                {text('reset')}
              </Button>
            )}
          </div>
        </div>
      </details>
      <Notice message={message} />
      {isBucket && (
        <div className="flex flex-wrap items-center gap-3">
          <p className="min-w-0 flex-1 basis-56">
            {text('remote')} <span className="text-sm text-tertiary">{text('remoteText')}</span>
          </p>
          <Button size="sm" variant="outline" busy={running === 'check'} onClick={checkRemote}>
            {text('check')}
          </Button>
        </div>
      )}
      {check && <CheckResult check={check} isChinese={isChinese} />}
    </Block>
  )
}

function CheckResult({ check, isChinese }: { check: RemoteStorageCheck; isChinese: boolean }) {
  const { text } = useInlineTexts(texts)
  const { checked, total, exists, missing, errors } = check
  const figures = isChinese
    ? `已检查 ${checked}/${total} 个，存在 ${exists} 个，缺失 ${missing.length} 个，错误 ${errors.length} 个`
    : `Checked ${checked} of ${total}: ${exists} there, ${missing.length} missing, ${errors.length} errors`
  const lines = [
    figures,
    ...missing.slice(0, mostNamed).map(({ path }) => text('missing') + path),
    ...errors
      .slice(0, mostNamed)
      .map(({ path, status, error }) => `${text('error')}${path}${status ? ` (${status})` : ''} ${error}`),
  ]
  return <Notice message={{ kind: check.ok ? 'ok' : 'error', text: lines.join('\n') }} />
}
