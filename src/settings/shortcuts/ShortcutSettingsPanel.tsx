/*
 * Lists the shortcuts of the current surface and lets the user record, clear, restore, export and
 * import them. The bindings aren't held in React state: rows read them from the shortcut module
 * while rendering, and changes are written there for the detected platform or, on import, from a
 * file. Changes to the bindings go through `saveChange`, which turns the result or the thrown
 * error into the one notice of the panel. A recorded chord first passes validation and the search
 * for conflicts, and may need a confirmation.
 */
import clsx from 'clsx'
import { Download, Lock, RotateCcw, Upload, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { saveBlob } from '@/files/download'
import { pickFile } from '@/platform/pickFile'
import { showConfirmDialog, toast } from '@/shell/feedback'
import {
  type Chord,
  detectShortcutPlatform,
  detectShortcutSurface,
  exportShortcutOverrides,
  findShortcutConflicts,
  formatKeyCombo,
  getDefaultShortcutBindings,
  getShortcutDefinition,
  getShortcutLabel,
  groupShortcutCommands,
  hasShortcutOverride,
  importShortcutOverrides,
  platformNames,
  removeShortcutOverride,
  resetShortcutOverrides,
  type ShortcutCommand,
  setShortcutOverrides,
  shortcutCommands,
  useShortcutChanges,
  validateShortcutChord,
} from '@/shell/shortcuts'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { WarningLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { KeyCap } from '@/ui/KeyCap'
import { useRecording } from './useRecording'
import '@/shell/shortcuts/texts'

/**
 * There is at most one at a time. The kind decides the colour and how urgently screen readers
 * announce it.
 */
interface Notice {
  kind: 'success' | 'error'
  text: string
}

export function ShortcutSettingsPanel() {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  const [notice, setNotice] = useState<Notice | null>(null)
  // The rows read the bindings through plain calls, so a change needs a new render to become
  // visible. `setNotice` can't be relied on for it: clearing a shortcut while no notice is open
  // sets null again, which changes no state.
  useShortcutChanges()
  const platform = detectShortcutPlatform()
  // Any surface other than 'desktop' counts as 'web', since the list and the texts below know just
  // these two.
  const surface = detectShortcutSurface() === 'desktop' ? 'desktop' : 'web'

  const showError = (text: string) => setNotice({ kind: 'error', text })
  /** `change` returns the success message. It throws if the shortcuts can't be stored. */
  const saveChange = (change: () => string | null) => {
    // The success message is set only after `change` has returned, so a failed write can't be
    // reported as saved. A null result also removes an older notice.
    try {
      const text = change()
      setNotice(text ? { kind: 'success', text } : null)
    } catch (error) {
      // `describe` returns '' for browser errors such as an exceeded quota, and `||` then selects
      // the general text.
      showError(describe(error) || t('shortcutSettings.notStored'))
    }
  }

  const saveBinding = (id: string, chord: Chord, unboundIds: readonly string[] = []) =>
    saveChange(() => {
      setShortcutOverrides(platform, { ...Object.fromEntries(unboundIds.map((other) => [other, []])), [id]: [chord] })
      return t('shortcutSettings.saved')
    })

  // Runs for each reported key press. Returning before `recording.stop()` leaves the recording
  // active, so after an invalid or reserved chord the user can press another one at once. The
  // callback may use `recording` although it is still being defined here, because it runs only on
  // later key events.
  const recording = useRecording(async (id, chord) => {
    const errorText = chord ? validateShortcutChord(chord) : t('shortcutSettings.incomplete')
    if (!chord || errorText) {
      showError(errorText ?? '')
      return
    }
    const conflicts = findShortcutConflicts(id, chord, platform)
    // The same command can conflict once for each surface. With entries for italic on web and on
    // desktop, the set leaves one id, so the question has one line for italic that names both
    // surfaces.
    const conflictIds = [...new Set(conflicts.map(({ commandId }) => commandId))]
    // Commands that can't be customized can't give up their keys, so a single one among the
    // conflicts ends the attempt without a question.
    const fixed = conflictIds.map(getShortcutDefinition).filter((command) => command && !command.customizable)
    if (fixed.length > 0) {
      const commands = fixed.map((command) => command?.label).join(', ')
      showError(t('shortcutSettings.takenByFixed', { commands }))
      return
    }
    // Must come before the dialog: while recording, all keys are intercepted, and the dialog
    // couldn't be used with the keyboard.
    recording.stop()
    if (conflictIds.length === 0) {
      saveBinding(id, chord)
      return
    }
    // Removes the error of an earlier attempt before the question appears. If the user declines,
    // no notice follows and all bindings stay as they are.
    setNotice(null)
    const messages = conflictIds.map((other) => {
      // Collects the surfaces of this one command again, since the set above kept only the ids.
      const surfaces = conflicts.filter(({ commandId }) => commandId === other).map(({ surface }) => surface)
      return t('shortcutSettings.takenBy', {
        command: getShortcutDefinition(other)?.label ?? other,
        surfaces: surfaces.map((one) => t(`shortcutHelp.surface.${one as 'web' | 'desktop'}`)).join(', '),
      })
    })
    const isConfirmed = await showConfirmDialog({
      title: t('shortcutSettings.conflict'),
      description: [t('shortcutSettings.taken', { keys: formatKeyCombo(chord, platform) }), ...messages].join('\n\n'),
      confirmText: t('shortcutSettings.takeOver'),
    })
    if (isConfirmed) saveBinding(id, chord, conflictIds)
  })

  const exportToFile = () => {
    // The first ten characters of the ISO format are year, month and day. They are in UTC, so near
    // midnight the day can differ from the local one.
    const day = new Date().toISOString().slice(0, 10)
    const file = new Blob([exportShortcutOverrides()], { type: 'application/json;charset=utf-8' })
    saveBlob(file, `sorna-shortcuts-${day}.json`).catch((error) => toast.error(String(error.message)))
  }

  const importFromFile = async () => {
    const text = await (await pickFile('application/json,.json'))?.text()
    // Without a file there is nothing to do, and an existing notice stays. An empty file gives '',
    // which isn't undefined, so it still reaches the import.
    if (text === undefined) return
    saveChange(() => {
      // Starts from all commands, not from the filtered list on the screen, so a file may also
      // contain shortcuts of the other surface.
      const customizable = shortcutCommands.filter(({ customizable }) => customizable)
      const count = importShortcutOverrides(text, {
        ids: new Set(shortcutCommands.map(({ id }) => id)),
        customizableIds: new Set(customizable.map(({ id }) => id)),
        validate: validateShortcutChord,
      })
      return t('shortcutSettings.imported', { count })
    })
  }

  const resetAll = async () => {
    const isConfirmed = await showConfirmDialog({
      title: t('shortcutSettings.resetQuestion', { platform: platformNames[platform] }),
      confirmText: t('shortcutSettings.restore'),
    })
    if (!isConfirmed) return
    // Affects only the bindings of the current platform, which the question names.
    saveChange(() => {
      resetShortcutOverrides(platform)
      return t('shortcutSettings.resetDone')
    })
  }

  // Only commands of the current surface are listed. The search for conflicts isn't limited in
  // this way, so a conflict can also concern the other surface.
  const groups = groupShortcutCommands(
    shortcutCommands.filter(({ availableIn }) => availableIn.includes(surface)),
    query,
    ({ category }) => [category],
  )
  return (
    <>
      <h3 className="font-semibold text-md text-primary">{t('shortcutSettings.title')}</h3>
      <p className="mt-0.5 text-sm text-tertiary">
        {t('shortcutSettings.current', {
          platform: platformNames[platform],
          surface: t(`shortcutHelp.surface.${surface}`),
        })}
      </p>
      <div className="mt-4 flex flex-wrap gap-2">
        <Input
          value={query}
          placeholder={t('shortcutHelp.search')}
          aria-label={t('shortcutHelp.search')}
          spellCheck={false}
          onChange={(event) => setQuery(event.target.value)}
          className="h-8 min-w-40 flex-1"
        />
        <Button variant="outline" icon={<Download />} onClick={exportToFile}>
          {t('shortcutSettings.export')}
        </Button>
        <Button variant="outline" icon={<Upload />} onClick={importFromFile}>
          {t('shortcutSettings.import')}
        </Button>
        <Button variant="outline" icon={<RotateCcw />} onClick={resetAll}>
          {t('shortcutSettings.resetAll')}
        </Button>
      </div>
      {notice && <NoticeBox notice={notice} onClose={() => setNotice(null)} />}
      <WarningLine className="mt-3">{t('shortcutSettings.note')}</WarningLine>
      {groups.map(({ category, label, commands }) => (
        <section key={category} className="mt-6">
          <h4 className="ui-caption pb-1">{label}</h4>
          <ul className="divide-y divide-line">
            {commands.map((command) => (
              <CommandRow
                key={command.id}
                command={command}
                isRecording={recording.recordingId === command.id}
                onRecord={(on) => {
                  // A notice from an earlier action would look like a reaction to this recording.
                  // Setting another id while one is active moves the recording to that command.
                  setNotice(null)
                  recording.setRecordingId(on ? command.id : null)
                }}
                onStop={recording.stop}
                onClear={() =>
                  saveChange(() => {
                    // An empty list is itself an override: the command has no keys, even if it has
                    // a default. There is no message, as the row shows the result.
                    setShortcutOverrides(platform, { [command.id]: [] })
                    return null
                  })
                }
                onRestore={() =>
                  saveChange(() => {
                    // Deletes the override instead of storing the default as one, so the default
                    // applies again.
                    removeShortcutOverride(command.id, platform)
                    return null
                  })
                }
              />
            ))}
          </ul>
        </section>
      ))}
      {groups.length === 0 && <p className="py-10 text-center text-tertiary">{t('shortcutSettings.nothing')}</p>}
    </>
  )
}

/**
 * Stays at the top while the list scrolls, since the changed row may be far below. Errors use the
 * role `alert`, which interrupts screen readers, while `status` waits.
 */
function NoticeBox({ notice: { kind, text }, onClose }: { notice: Notice; onClose(): void }) {
  const { t } = useTranslation()
  const isError = kind === 'error'
  return (
    <div
      role={isError ? 'alert' : 'status'}
      className={clsx('sticky top-0 z-10 mt-3 rounded-card bg-elevated', isError ? 'text-danger' : 'text-success')}
    >
      <div
        className={clsx(
          'flex items-center gap-2 rounded-card py-1.5 pr-1.5 pl-3',
          isError ? 'bg-danger-muted' : 'bg-success-muted',
        )}
      >
        <span className="min-w-0 flex-1 break-words">{text}</span>
        <IconButton label={t('shortcutSettings.closeNotice')} title="" onClick={onClose}>
          <X />
        </IconButton>
      </div>
    </div>
  )
}

/**
 * The row holds no state of its own: the panel decides which one is recording and carries out all
 * changes.
 */
interface CommandRowProps {
  command: ShortcutCommand
  isRecording: boolean
  /**
   * True starts the recording for this command, false cancels it.
   */
  onRecord(on: boolean): void
  /**
   * Called when the button loses focus during a recording, so that the keys aren't intercepted
   * while the user is elsewhere.
   */
  onStop(): void
  onClear(): void
  onRestore(): void
}

function CommandRow({ command, isRecording, onRecord, onStop, onClear, onRestore }: CommandRowProps) {
  const { t } = useTranslation()
  const { id, label, description, customizable } = command
  const platform = detectShortcutPlatform()
  const isChanged = hasShortcutOverride(id, platform)
  // Only the first default is shown. It is undefined for commands without one, which get their own
  // text.
  const [defaultChord] = getDefaultShortcutBindings(id)
  return (
    <li className="flex items-center gap-x-3 gap-y-1.5 py-2.5 max-sm:flex-wrap">
      <div className="min-w-0 flex-1 max-sm:basis-full">
        <p className="flex items-center gap-1.5 font-medium text-primary">
          {label}
          {!customizable && <Lock className="size-3 text-faint" />}
          {isChanged && <Badge tone="accent">{t('shortcutSettings.changed')}</Badge>}
        </p>
        <p className="text-sm text-tertiary">
          {description}
          <span className="text-quaternary">
            {' · '}
            {defaultChord
              ? t('shortcutSettings.default', { keys: formatKeyCombo(defaultChord, platform) })
              : t('shortcutSettings.noDefault')}
          </span>
        </p>
      </div>
      <KeyCap className={clsx(isRecording && 'border-accent! bg-accent-muted text-accent-strong!')}>
        {isRecording ? t('shortcutSettings.pressKeys') : getShortcutLabel(id) || t('shortcutSettings.unbound')}
      </KeyCap>
      {customizable ? (
        <div className="flex items-center gap-1">
          <Button
            size="sm"
            variant="outline"
            aria-label={isRecording ? undefined : t('shortcutSettings.recordFor', { command: label })}
            onClick={() => onRecord(!isRecording)}
            onBlur={() => isRecording && onStop()}
          >
            {t(isRecording ? 'common.cancel' : 'shortcutSettings.record')}
          </Button>
          <Button
            size="sm"
            variant="ghost"
            aria-label={t('shortcutSettings.clearFor', { command: label })}
            onClick={onClear}
          >
            {t('common.clear')}
          </Button>
          <IconButton label={t('shortcutSettings.restore')} disabled={!isChanged} onClick={onRestore}>
            <RotateCcw />
          </IconButton>
        </div>
      ) : (
        <span className="text-quaternary text-sm">{t('shortcutSettings.fixed')}</span>
      )}
    </li>
  )
}

/** The message of import errors. '' for browser errors, which don't help the user. */
const describe = (error: unknown) => (error instanceof Error && !(error instanceof DOMException) ? error.message : '')
