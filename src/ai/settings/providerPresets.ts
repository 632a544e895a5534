import type { AiProfileForm } from '@/api/records'
import type { BadgeProps } from '@/ui/Badge'

export interface AiProviderPreset {
  id: string
  name: readonly [zh: string, en: string]
  desc: readonly [zh: string, en: string]
  url: string
  defaultModel: string
  /** Without a key there is no use asking it. */
  needsKey: boolean
  tone: BadgeProps['tone']
}

const custom: AiProviderPreset = {
  id: 'custom',
  name: ['自定义 API', 'Custom API'],
  desc: ['任意 OpenAI 兼容服务', 'Any OpenAI-compatible service'],
  url: '',
  defaultModel: '',
  needsKey: true,
  tone: 'plain',
}

const openai: AiProviderPreset = {
  id: 'openai',
  name: ['OpenAI', 'OpenAI'],
  desc: ['OpenAI 官方接口', 'The official OpenAI API'],
  url: 'https://api.openai.com/v1',
  defaultModel: 'gpt-4o-mini',
  needsKey: true,
  tone: 'success',
}

/** In the order of the list. All of them speak the same language. */
export const AI_PROVIDER_PRESETS: readonly AiProviderPreset[] = [
  {
    id: 'qwen',
    name: ['通义千问', 'Qwen'],
    desc: ['DashScope OpenAI 兼容接口', "DashScope's OpenAI-compatible API"],
    url: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    defaultModel: 'qwen-plus',
    needsKey: true,
    tone: 'accent',
  },
  openai,
  {
    id: 'gemini',
    name: ['Google Gemini', 'Google Gemini'],
    desc: ['Gemini OpenAI 兼容接口', "Gemini's OpenAI-compatible API"],
    url: 'https://generativelanguage.googleapis.com/v1beta/openai',
    defaultModel: 'gemini-2.0-flash',
    needsKey: true,
    tone: 'accent',
  },
  {
    id: 'deepseek',
    name: ['DeepSeek', 'DeepSeek'],
    desc: ['DeepSeek 官方接口', 'The official DeepSeek API'],
    url: 'https://api.deepseek.com/v1',
    defaultModel: 'deepseek-chat',
    needsKey: true,
    tone: 'accent',
  },
  {
    id: 'doubao',
    name: ['豆包（火山引擎）', 'Doubao (Volcano Engine)'],
    desc: ['火山方舟 OpenAI 兼容接口', "Volcano Ark's OpenAI-compatible API"],
    url: 'https://ark.cn-beijing.volces.com/api/v3',
    defaultModel: 'doubao-1.5-pro-32k',
    needsKey: true,
    tone: 'accent',
  },
  {
    id: 'ollama',
    name: ['Ollama', 'Ollama'],
    desc: ['本地或局域网模型', 'Models on this machine or in your network'],
    url: 'http://127.0.0.1:11434/v1',
    defaultModel: 'qwen2.5:7b',
    needsKey: false,
    tone: 'warning',
  },
  custom,
]

export const findPreset = (provider: string) => AI_PROVIDER_PRESETS.find(({ id }) => id === provider) ?? custom

export const OPENAI_URL = openai.url

export const DEFAULT_AI_PROFILE: AiProfileForm = {
  name: '',
  provider: openai.id,
  apiUrl: openai.url,
  apiKey: '',
  model: openai.defaultModel,
}

/** A key belongs to the origin that it was entered for, and goes to no other. */
export function hasSameOrigin(one: string, other: string): boolean {
  const [a, b] = [one.trim(), other.trim()]
  if (!URL.canParse(a) || !URL.canParse(b)) return a === b
  return new URL(a).origin === new URL(b).origin
}
