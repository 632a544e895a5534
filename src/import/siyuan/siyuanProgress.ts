/*
 * Keeps the one progress message of a SiYuan import and tells subscribers when it changes. Two
 * sources write to it: the check of a picked archive, and the steps of the upload, which are
 * received through the subscription. Both go through `show`, which replaces the message and may
 * schedule its removal. A single timer serves all messages, so a newer one cancels whatever the
 * previous one had planned.
 */
import { onSiyuanImport, type SiyuanImportStep } from '@/api/siyuanImport'
import { t } from '@/i18n'
import { messageOf, statusOf } from '@/lib/errors'
import { createListeners } from '@/lib/listeners'
import { normalizeSiyuanPackageName, scanSiyuanZip } from './siyuanWorkspace'
import '../texts'

interface SiyuanProgressState {
  tone: 'working' | 'success' | 'error'
  title: string
  detail: string
  /** undefined while the progress is unknown. */
  percent?: number
}

/** The range of the progress bar for each phase of the server, in percent. */
const phaseRanges: Record<string, readonly [from: number, to: number]> = {
  look: [0, 20],
  files: [20, 50],
  read: [50, 95],
  store: [95, 100],
}

/** Shared by the check of the file and the upload. */
let state: SiyuanProgressState | null = null
/**
 * Either hides the current message or moves on to the next one. `setState` clears it, so it must
 * be set after the message it belongs to.
 */
let timer: ReturnType<typeof setTimeout> | undefined
const listeners = createListeners()

export const siyuanProgress = {
  get: () => state,
  /** Listens to uploads while there are subscribers. */
  subscribe(listener: () => void): () => void {
    const removeListener = listeners.add(listener)
    const stopListening = listeners.size === 1 ? onSiyuanImport(showStep) : undefined
    return () => {
      removeListener()
      stopListening?.()
      // Also clears the timer, so a card that is mounted later starts empty.
      if (listeners.size === 0) setState(null)
    }
  },
}

/**
 * Checks whether a picked archive contains SiYuan documents. If so, returns it with the extension `.sy.zip`, which the
 * server requires; otherwise unchanged. `isSiyuanMethod`: the user has chosen the SiYuan import.
 */
export async function checkPickedZip(file: File, isSiyuanMethod: boolean): Promise<File> {
  // Other files, and archives that already have the required extension, pass without a message.
  if (!/\.zip$/i.test(file.name) || /\.sy\.zip$/i.test(file.name)) return file
  show({
    tone: 'working',
    title: t('siyuanProgress.checkingSiyuanPackage'),
    detail: t('siyuanProgress.readingFolders', { name: file.name }),
    percent: 18,
  })
  try {
    const { isSiyuanWorkspace, syFileCount, rootName } = await scanSiyuanZip(file)
    if (!isSiyuanWorkspace) {
      const title = t('siyuanProgress.fileHasBeenRead')
      const detail = t('siyuanProgress.asOrdinaryZip')
      show({ tone: 'success', title, detail, percent: 100 }, 1400)
      return file
    }
    // The file is still returned unchanged; the message tells the user to choose the other method
    // and stays for 12 seconds.
    if (!isSiyuanMethod) {
      const title = t('siyuanProgress.thisSiyuanWorkspace')
      const detail = t('siyuanProgress.chooseSiyuan', { syFileCount })
      show({ tone: 'error', title, detail, percent: 100 }, 12_000)
      return file
    }
    const name = normalizeSiyuanPackageName(file.name, rootName)
    const title = t('siyuanProgress.recognized')
    // Has no delay for hiding, since `showReady` replaces it. It must come before the timer is
    // set, because showing a message clears the timer.
    show({ tone: 'working', title, detail: t('siyuanProgress.documentsFound', { count: syFileCount }), percent: 78 })
    // Keeps the message long enough to be read.
    timer = setTimeout(showReady, 1400)
    // Same content under the new name. The type falls back to ZIP if the browser gave none.
    return new File([file], name, { type: file.type || 'application/zip', lastModified: file.lastModified })
  } catch (error) {
    // A failed check doesn't stop the import: the picked file is returned as it is.
    const title = t('siyuanProgress.checkFailed')
    show({ tone: 'error', title, detail: messageOf(error), percent: 100 }, 4000)
    return file
  }
}

function showReady(): void {
  const title = t('siyuanProgress.siyuanPackageReady')
  show({ tone: 'success', title, detail: t('siyuanProgress.checkFormat'), percent: 100 }, 1400)
}

function setState(next: SiyuanProgressState | null): void {
  clearTimeout(timer)
  state = next
  listeners.notify()
}

/** `hideDelay`: milliseconds. */
function show(next: SiyuanProgressState, hideDelay?: number): void {
  // Without subscribers the message is dropped, not kept for later.
  if (listeners.size === 0) return
  setState(next)
  if (hideDelay) timer = setTimeout(() => setState(null), hideDelay)
}

/**
 * Translates each step of the upload into a message. Sending has no percentage, so the progress
 * counts as unknown.
 */
function showStep(step: SiyuanImportStep): void {
  const workingTitle = t('siyuanProgress.importingSiyuanNotes')
  const failedTitle = t('siyuanProgress.siyuanImportFailed')
  switch (step.step) {
    case 'sending': {
      const detail = t('siyuanProgress.sending')
      show({ tone: 'working', title: workingTitle, detail })
      return
    }
    case 'storing': {
      const { current = 0, total = 0 } = step.progress ?? {}
      const range = step.progress ? phaseRanges[step.progress.phase] : undefined
      const title = t('siyuanProgress.readingAndStoring')
      const detail = t('siyuanProgress.restoring')
      // The zeros merely allow destructuring; without a range, `percent` stays undefined.
      const [from, to] = range ?? [0, 0]
      // Maps the progress within a phase to its part of the bar: 5 of 10 in `files` gives 20 + 30
      // * 5 / 10 = 35. A total of 0 gives undefined instead of a division by zero.
      const percent = range && total ? from + ((to - from) * current) / total : undefined
      show({ tone: 'working', title, detail, percent })
      return
    }
    case 'done': {
      const title = t('siyuanProgress.siyuanNotesHaveArrived')
      const detail = t('siyuanProgress.loadingAgain')
      show({ tone: 'success', title, detail, percent: 100 }, 2200)
      return
    }
    case 'failed': {
      const { error } = step
      const status = statusOf(error)
      // An error without a status shows its own message instead.
      const detail = status ? t('siyuanProgress.serverRefused', { status }) : messageOf(error)
      show({ tone: 'error', title: failedTitle, detail, percent: 100 }, 5000)
    }
  }
}
