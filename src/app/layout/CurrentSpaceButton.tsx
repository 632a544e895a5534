import { useTranslation } from 'react-i18next'
import { useAppActions } from '@/shell/store'
import { IconText } from '@/ui/IconText'
import { useCurrentSpace } from '@/workspace/workspaces'

/** Shows the current space in page headers on phones. Opens the drawer, where the user can switch. */
export function CurrentSpaceButton() {
  const { t } = useTranslation()
  const { icon, name, hasOtherSpaces } = useCurrentSpace()
  const { setMobileSidebar } = useAppActions()
  if (!hasOtherSpaces) return null
  return (
    <button
      type="button"
      aria-label={`${t('workspaceSwitcher.title')}: ${name}`}
      // The touch area includes the title above.
      onClick={() => setMobileSidebar(true)}
      className="flex max-w-full items-center gap-1 text-tertiary text-xs after:absolute after:inset-0"
    >
      <span aria-hidden className="shrink-0 text-2xs">
        <IconText text={icon} />
      </span>
      <span className="truncate">{name}</span>
    </button>
  )
}
