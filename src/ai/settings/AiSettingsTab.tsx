import clsx from 'clsx'
import { useState } from 'react'
import type { AiReliableStatus } from '@/api/records'
import { setAiConfigEnabled } from '@/api/reliableStream'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { announce } from '@/lib/events'
import { Badge } from '@/ui/Badge'
import { Spinner } from '@/ui/Spinner'
import { Switch } from '@/ui/Switch'
import { aiFailureText } from '../failure'
import { setAiStatus, useAiStatus, waitingJobs } from '../useAiStatus'
import { AiProfileEditor } from './AiProfileEditor'
import { EmbeddingSettingsSection } from './EmbeddingSettingsSection'
import { Figure } from './Parts'
import { fill } from './useEmbeddingSettings'

const texts = {
  title: ['手动 AI 配置', 'Manual AI configuration'],
  on: ['已启用', 'On'],
  off: ['已关闭', 'Off'],
  description: [
    '关闭后会清空运行时 AI 地址与密钥，并阻止配置切换重新写回；已保存的配置档案仍保留，重新开启时恢复当前配置。',
    'Off, the assistant has no address and no key, whichever profile is chosen, and no text leaves for a model. Saved profiles stay; switching on restores the active one.',
  ],
  switchOff: ['关闭手动 AI 配置', 'Switch the manual AI configuration off'],
  switchOn: ['开启手动 AI 配置', 'Switch the manual AI configuration on'],
  chatModel: ['当前对话模型', 'Chat model'],
  embeddingModel: ['Embedding 模型', 'Embedding model'],
  index: ['知识库索引', 'Knowledge base index'],
  engine: ['向量引擎', 'Vector engine'],
  reading: ['读取中…', 'Loading…'],
  noProvider: ['未配置', 'Not configured'],
  noModel: ['未选择', 'None chosen'],
  noEmbedding: ['未配置，自动降级关键词检索', 'None: search by keywords'],
  behind: ['待处理 {{pending}}，失败 {{failed}}', '{{pending}} waiting, {{failed}} failed'],
  inStep: ['{{indexed}}/{{total}} 篇已索引', '{{indexed}}/{{total}} notes indexed'],
  ready: ['可用', 'Ready'],
  readyWith: ['可用 · {{dimension}} 维', 'Ready · {{dimension}} dimensions'],
  starting: ['初始化中 · 剩余 {{pending}}', 'Starting · {{pending}} to go'],
  jobsFailed: ['索引任务异常 · 失败 {{failed}}', 'Index jobs failed: {{failed}}'],
  keywordsOnly: ['仅关键词检索', 'Keywords only'],
  switching: ['正在安全切换配置状态…', 'Switching…'],
  loadFailed: ['AI 配置状态加载失败', 'Failed to load the AI status'],
  switchFailed: ['切换失败', 'Switching failed'],
  startNotice: [
    '向量索引正在初始化，任务完成后会自动切换为“可用”。服务重启时中断的任务会自动恢复，无需重复点击重建。',
    'The vector index is being built and will say “Ready” by itself. Work that a restart interrupts goes on, so there is no need to rebuild again.',
  ],
} as const

/** Which models the assistant uses, and whether it may. */
export function AiSettingsTab() {
  const { text } = useInlineTexts(texts)
  const { status } = useAiStatus()
  const isDimmed = status?.enabled !== true
  const index = status?.index
  return (
    <div className="flex flex-col gap-8">
      <StatusPanel />
      <div className={clsx(isDimmed && 'opacity-60')}>
        <AiProfileEditor />
      </div>
      <div className={clsx(isDimmed && 'opacity-60')}>
        {index?.configured && !index.vectorAvailable && waitingJobs(status) > 0 && (
          <p role="status" className="mb-3 rounded-button bg-accent-muted px-3 py-2 text-accent-strong text-sm">
            {text('startNotice')}
          </p>
        )}
        <EmbeddingSettingsSection />
      </div>
    </div>
  )
}

function StatusPanel() {
  const { text } = useInlineTexts(texts)
  const { status, isLoading, failure } = useAiStatus()
  const [isSwitching, setSwitching] = useState(false)
  const [switchError, setSwitchError] = useState('')
  const error = switchError || (failure ? aiFailureText(failure, text('loadFailed')) : '')
  const isOn = status?.enabled === true

  const toggle = async () => {
    setSwitching(true)
    setSwitchError('')
    try {
      const next = await setAiConfigEnabled(!isOn)
      setAiStatus(next)
      announce('sorna:ai-manual-enabled-changed', { enabled: next.enabled })
    } catch (reason) {
      setSwitchError(aiFailureText(reason, text('switchFailed')))
    }
    setSwitching(false)
  }

  const known = isLoading && !status ? null : status
  const reading = isLoading && !status
  const engine = describeEngine(known)
  return (
    <section aria-labelledby="ai-status-title">
      <div className="flex items-start gap-4">
        <div className="min-w-0 flex-1">
          <h3 id="ai-status-title" className="flex items-center gap-2 font-semibold text-md text-primary">
            {text('title')}
            {status && <Badge tone={isOn ? 'success' : 'plain'}>{text(isOn ? 'on' : 'off')}</Badge>}
          </h3>
          <p className="mt-0.5 text-sm text-tertiary">{text('description')}</p>
        </div>
        <Switch
          checked={isOn}
          aria-label={text(isOn ? 'switchOff' : 'switchOn')}
          disabled={!status || isSwitching}
          onCheckedChange={toggle}
          className="mt-1"
        />
      </div>
      <div className="mt-3 grid grid-cols-2 gap-2 max-sm:grid-cols-1">
        <Figure label={text('chatModel')}>
          {reading
            ? text('reading')
            : `${status?.provider || text('noProvider')} / ${status?.model || text('noModel')}`}
        </Figure>
        <Figure label={text('embeddingModel')}>
          {reading ? text('reading') : status?.embeddingModel || text('noEmbedding')}
        </Figure>
        <Figure label={text('index')} tone={reading ? 'plain' : status?.index.stale ? 'warning' : 'success'}>
          {reading
            ? text('reading')
            : status?.index.stale
              ? fill(text('behind'), { pending: waitingJobs(status), failed: status.index.failed })
              : fill(text('inStep'), {
                  indexed: status?.index.indexedNotes ?? 0,
                  total: status?.index.totalNotes ?? 0,
                })}
        </Figure>
        <Figure label={text('engine')} tone={reading ? 'plain' : engine.tone}>
          {reading ? text('reading') : fill(text(engine.key), engine.values)}
        </Figure>
      </div>
      {isSwitching ? (
        <p role="status" className="mt-2 flex items-center gap-2 text-accent-strong text-sm">
          <Spinner className="size-3.5" />
          {text('switching')}
        </p>
      ) : (
        error && (
          <p role="alert" className="mt-2 rounded-button bg-danger-muted px-3 py-2 text-danger text-sm">
            {error}
          </p>
        )
      )}
    </section>
  )
}

interface EngineState {
  key: 'noProvider' | 'ready' | 'readyWith' | 'starting' | 'jobsFailed' | 'keywordsOnly'
  values: Record<string, number>
  tone: 'success' | 'accent' | 'danger' | 'warning'
}

export function describeEngine(status: AiReliableStatus | null): EngineState {
  const pending = waitingJobs(status)
  const { configured = false, vectorAvailable = false, vectorDimension = 0, failed = 0 } = status?.index ?? {}
  const tone = vectorAvailable ? 'success' : pending > 0 ? 'accent' : failed > 0 ? 'danger' : 'warning'
  const values = { dimension: vectorDimension, pending, failed }
  if (!configured) return { key: 'noProvider', values, tone }
  if (vectorAvailable) return { key: vectorDimension > 0 ? 'readyWith' : 'ready', values, tone }
  if (pending > 0) return { key: 'starting', values, tone }
  return { key: failed > 0 ? 'jobsFailed' : 'keywordsOnly', values, tone }
}
