/*
 * Renders a dialog that lists the keyboard shortcuts by category and narrows them with a search
 * field. Apart from the query it holds no data: each render asks the shortcut module again for
 * commands, key labels and collisions, and groups what is left.
 */
import { Keyboard } from 'lucide-react'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  detectShortcutPlatform,
  detectShortcutSurface,
  findShortcutCollisions,
  getShortcutLabel,
  groupShortcutCommands,
  platformNames,
  shortcutCommands,
  useShortcutChanges,
} from '@/shell/shortcuts'
import { Dialog } from '@/ui/Dialog'
import { WarningLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { KeyCap } from '@/ui/KeyCap'
import '@/shell/shortcuts/texts'

export function ShortcutHelpDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  const searchField = useRef<HTMLInputElement>(null)
  // The result isn't used. The call is here so that the dialog renders again after a change,
  // because the plain functions below only give the state at the time of the render.
  useShortcutChanges()
  const surface = detectShortcutSurface()
  // Must stay below the hooks, which React needs in the same order at every render.
  if (surface === 'android') return null

  // Counted without regard to the query, so the warning stays while the user searches.
  const collisionCount = findShortcutCollisions().length
  // Commands without a key label are dropped first, so each row has a key to show. The last
  // argument puts the main category before the secondary ones, which default to an empty list.
  const groups = groupShortcutCommands(
    shortcutCommands.filter(({ id }) => getShortcutLabel(id)),
    query,
    ({ category, secondaryCategories = [] }) => [category, ...secondaryCategories],
  )
  // The dialog is open as long as it is mounted. Closing only calls `onClose`, and the parent has
  // to stop rendering it.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      icon={<Keyboard />}
      title={t('shortcutHelp.title')}
      description={t('shortcutHelp.current', {
        platform: platformNames[detectShortcutPlatform()],
        surface: t(`shortcutHelp.surface.${surface}`),
      })}
      size="lg"
      initialFocus={searchField}
      footer={
        <p className="flex flex-1 gap-4 text-quaternary text-sm">
          <span className="flex-1">{t('shortcutHelp.sameKeys')}</span>
          {t('shortcutHelp.escape')}
        </p>
      }
      className="md:max-h-[82vh]!"
    >
      <Input
        ref={searchField}
        value={query}
        placeholder={t('shortcutHelp.search')}
        aria-label={t('shortcutHelp.search')}
        spellCheck={false}
        autoComplete="off"
        onChange={(event) => setQuery(event.target.value)}
      />
      {collisionCount > 0 && (
        <WarningLine className="mt-3">{t('shortcutHelp.collisions', { count: collisionCount })}</WarningLine>
      )}
      {groups.map(({ category, label, commands }) => (
        <section key={category} className="mt-5">
          <h3 className="ui-caption pb-1">{label}</h3>
          <ul className="divide-y divide-line">
            {commands.map(({ id, label, description }) => (
              <li key={id} className="flex items-center gap-3 py-2">
                <span className="min-w-0 flex-1 truncate">
                  <b className="font-medium text-primary">{label}</b>
                  <span className="ml-2.5 text-sm text-tertiary">{description}</span>
                </span>
                <KeyCap>{getShortcutLabel(id)}</KeyCap>
              </li>
            ))}
          </ul>
        </section>
      ))}
      {groups.length === 0 && <p className="py-10 text-center text-tertiary">{t('shortcutHelp.nothing')}</p>}
    </Dialog>
  )
}
