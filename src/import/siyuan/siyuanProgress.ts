import { ApiError } from '@/api/request'
import { onSiyuanImport, type SiyuanImportStep } from '@/api/siyuanImport'
import { inlineText } from '@/i18n/inlineTexts'
import { messageOf } from '../importRun'
import { normalizeSiyuanPackageName, scanSiyuanZip } from './siyuanWorkspace'

export interface SiyuanProgressState {
  /** Another one is another card. */
  id: number
  tone: 'working' | 'success' | 'error'
  title: string
  detail: string
  percent?: number
  /** Nobody knows how far it is. */
  indeterminate?: boolean
}

/** One card for picking and for sending: the latest word counts. */
let state: SiyuanProgressState | null = null
let lastId = 0
let timer: ReturnType<typeof setTimeout> | undefined
const listeners = new Set<() => void>()

function change(next: SiyuanProgressState | null) {
  clearTimeout(timer)
  state = next
  for (const listener of listeners) listener()
}

/** `hideAfter`: milliseconds. */
function show(next: Omit<SiyuanProgressState, 'id'>, hideAfter?: number) {
  if (listeners.size === 0) return
  lastId += 1
  change({ ...next, id: lastId })
  if (hideAfter) timer = setTimeout(() => change(null), hideAfter)
}

export const siyuanProgress = {
  get: () => state,
  /** Follows archives on their way to the server as long as somebody looks. */
  subscribe(listener: () => void): () => void {
    listeners.add(listener)
    const stopFollowing = listeners.size === 1 ? onSiyuanImport(showStep) : undefined
    return () => {
      listeners.delete(listener)
      stopFollowing?.()
      if (listeners.size === 0) change(null)
    }
  },
}

/**
 * Looks into a single picked zip before anybody reads it. Of an archive with SiYuan documents the answer is the same file
 * under the name that its import knows; any other stays as it is. `isSiyuanMethod`: people have chosen that import.
 */
export async function checkPickedZip(file: File, isSiyuanMethod: boolean): Promise<File> {
  if (!/\.zip$/i.test(file.name) || /\.sy\.zip$/i.test(file.name)) return file
  show({
    tone: 'working',
    title: inlineText(['正在检查思源导入包', 'Checking the SiYuan package']),
    detail: inlineText([`正在读取 ${file.name} 的目录结构…`, `Reading the folders of ${file.name}…`]),
    percent: 18,
  })
  try {
    const { isSiyuanWorkspace, syFileCount, rootName } = await scanSiyuanZip(file)
    if (!isSiyuanWorkspace) {
      const title = inlineText(['文件读取完成', 'The file has been read'])
      const detail = inlineText(['已按通用 ZIP 导入流程继续处理。', 'It goes on as an ordinary ZIP file.'])
      show({ tone: 'success', title, detail, percent: 100 }, 1400)
      return file
    }
    if (!isSiyuanMethod) {
      const title = inlineText(['这是思源工作空间', 'This is a SiYuan workspace'])
      const detail = inlineText([
        `其中的 ${syFileCount} 个 .sy 文档请选择上方的「思源笔记」方式导入。`,
        `Choose “Siyuan Notes” above to import its ${syFileCount} .sy documents.`,
      ])
      show({ tone: 'error', title, detail, percent: 100 }, 12_000)
      return file
    }
    const name = normalizeSiyuanPackageName(file.name, rootName)
    const title = inlineText(['思源导入包已就绪', 'The SiYuan package is ready'])
    const detail = inlineText([
      '请确认导入格式与目标目录，然后点击导入按钮。',
      'Check the format and the target folder, then press the import button.',
    ])
    show({ tone: 'success', title, detail, percent: 100 }, 1400)
    return new File([file], name, { type: file.type || 'application/zip', lastModified: file.lastModified })
  } catch (error) {
    const title = inlineText(['思源导入包检查失败', 'The package could not be checked'])
    show({ tone: 'error', title, detail: messageOf(error), percent: 100 }, 4000)
    return file
  }
}

function showStep(step: SiyuanImportStep) {
  const working = inlineText(['正在导入思源笔记', 'Importing the SiYuan notes'])
  const failed = inlineText(['思源笔记导入失败', 'The SiYuan import failed'])
  switch (step.step) {
    case 'sending': {
      const detail = inlineText([
        '正在上传数据包，请不要关闭页面…',
        'Sending the package. Please leave this page open…',
      ])
      return show({ tone: 'working', title: working, detail, indeterminate: true })
    }
    case 'storing': {
      const { current = 0, total = 0 } = step.progress ?? {}
      const share = step.progress ? shares[step.progress.phase] : undefined
      const title = inlineText(['正在解析并写入', 'Reading and storing'])
      const detail = inlineText([
        '服务器正在恢复目录、文档、排序、图标和附件…',
        'The server restores folders, documents, their order, icons and attachments…',
      ])
      if (!share || !total) return show({ tone: 'working', title, detail, indeterminate: true })
      return show({ tone: 'working', title, detail, percent: share[0] + ((share[1] - share[0]) * current) / total })
    }
    case 'done': {
      const title = inlineText(['思源笔记导入完成', 'The SiYuan notes have arrived'])
      const detail = inlineText(['内容树和笔记列表正在刷新。', 'The tree and the list of notes are loading again.'])
      return show({ tone: 'success', title, detail, percent: 100 }, 2200)
    }
    case 'failed': {
      const { error } = step
      const status = error instanceof ApiError ? error.status : undefined
      const detail = status
        ? inlineText([
            `服务器返回 HTTP ${status}，页面会显示具体错误。`,
            `The server answered HTTP ${status}; the page shows why.`,
          ])
        : messageOf(error)
      return show({ tone: 'error', title: failed, detail, percent: 100 }, 5000)
    }
  }
}

/** Which part of the whole each phase of the server's work is, in percent. */
const shares: Readonly<Record<string, readonly [from: number, to: number]>> = {
  look: [0, 20],
  files: [20, 50],
  read: [50, 95],
  store: [95, 100],
}
