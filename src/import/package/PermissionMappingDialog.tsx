/*
 * Asks which accounts of this server stand for the members of an imported package, and answers the
 * queued request when a footer button or the close icon is pressed. Suggested accounts seed a
 * mapping held in the dialog's state; each row shows one member and reports its choice upwards, so
 * a row can also see which accounts other rows hold. The switch decides whether the mapping
 * counts: while it is off, the rows are hidden and confirming is disabled, which leaves skipping
 * as the way out.
 */
import clsx from 'clsx'
import { ShieldCheck, X } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { PackagePermissionInspection, PackagePrincipal } from '@/api/routes/packageImports'
import type { QueuedDialog } from '@/lib/dialogQueue'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { WarningLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { IconText } from '@/ui/IconText'
import { Switch } from '@/ui/Switch'
import { UserPicker } from '@/workspace/UserPicker'
import { type Person, userDisplayName } from '@/workspace/userDisplayName'
import type { PermissionMappingAnswer } from './dialogs'
import '../texts'

interface PermissionMappingDialogProps {
  request: QueuedDialog<PackagePermissionInspection, PermissionMappingAnswer>
}

/** Maps the members of a package to accounts of this server. Only closes by its buttons. */
export function PermissionMappingDialog({ request }: PermissionMappingDialogProps) {
  const { t } = useTranslation()
  const separator = t('common.separator')
  const inspection = request.question
  // Starts off, so applying permissions takes an explicit choice. The switch stays disabled unless
  // `canApply` is exactly true, which also keeps `confirm` out of reach; a missing value counts as
  // no.
  const [appliesPermissions, setAppliesPermissions] = useState(false)
  // The initializer runs on mount alone, so choices survive re-rendering, and a different request
  // needs a fresh mount to get its own suggestions.
  const [mappings, setMappings] = useState(() => suggestedPermissionMappings(inspection))
  const skip = () => request.answer({ applyPermissions: false, permissionMappings: {} })
  const { counts, canApply, principals = [] } = inspection
  // The Set names a folder once even if several members list it: ['A', 'B'] and ['B'] give A, B.
  const closedFolders = [...new Set(principals.flatMap(({ closedFolders }) => closedFolders ?? []))]

  // Reduces the persons to their ids: u1 mapped to a person with id '7' is sent as u1 → '7'.
  // Members without an account have no key and so do not appear in the answer.
  const confirm = () =>
    request.answer({
      applyPermissions: true,
      permissionMappings: Object.fromEntries(Object.entries(mappings).map(([source, { id }]) => [source, id])),
    })

  // Takes the old entry out and adds a new one if a person was picked. Clearing a row must remove
  // the key rather than store null, since the mapped count is the number of keys and `confirm`
  // reads an id from every value.
  const mapMember = (source: string, person: Person | null) => {
    const { [source]: _, ...others } = mappings
    setMappings(person ? { ...others, [source]: person } : others)
  }
  // `onOpenChange` does nothing because `requestPermissionMapping` waits for an answer, and
  // closing without one would leave the import pending. The warning about unavailable permissions
  // prefers the reason, then the first issue, then a general text.
  return (
    <Dialog
      open
      size="lg"
      dismissible={false}
      onOpenChange={() => {}}
      icon={<ShieldCheck />}
      title={t('permissionMapping.title')}
      description={t('permissionMapping.subtitle')}
      headerEnd={
        <IconButton label={t('permissionMapping.skip')} size="md" onClick={skip} className="-mt-1">
          <X />
        </IconButton>
      }
      footer={
        <>
          <Button variant="outline" onClick={skip}>
            {t('permissionMapping.contentOnly')}
          </Button>
          <Button disabled={!appliesPermissions} onClick={confirm}>
            {t('permissionMapping.confirm')}
          </Button>
        </>
      }
    >
      <section className="flex flex-col gap-3">
        <div className="flex items-start gap-4">
          <div className="min-w-0 flex-1">
            <h3 className="font-semibold">{t('permissionMapping.heading')}</h3>
            <p className="mt-0.5 text-sm text-tertiary">{t('permissionMapping.explanation')}</p>
          </div>
          <div className="flex shrink-0 items-center gap-2">
            <label htmlFor="apply-permissions">{t('permissionMapping.apply')}</label>
            <Switch
              id="apply-permissions"
              checked={appliesPermissions}
              disabled={canApply !== true}
              onCheckedChange={setAppliesPermissions}
            />
          </div>
        </div>
        <p className="flex flex-wrap gap-x-5 border-line border-y py-2 text-sm text-tertiary">
          <span>
            {t('permissionMapping.principals')}
            {counts?.principals ?? 0}
          </span>
          <span>
            {t('permissionMapping.workspaceMembers')}
            {counts?.workspaceMembers ?? 0}
          </span>
          <span>
            {t('permissionMapping.notebookMembers')}
            {counts?.notebookMembers ?? 0}
          </span>
          {appliesPermissions && (
            <strong className="font-semibold text-accent-strong">
              {t('permissionMapping.mapped')}
              {Object.keys(mappings).length}
            </strong>
          )}
        </p>
        {canApply !== true && (
          <WarningLine>{inspection.reason || inspection.issues?.[0] || t('permissionMapping.unavailable')}</WarningLine>
        )}
        {!appliesPermissions && closedFolders.length > 0 && (
          <WarningLine className="wrap-anywhere">
            {t('permissionMapping.willOpen')}
            <IconText text={closedFolders.join(separator)} />
          </WarningLine>
        )}
        {appliesPermissions && (
          <>
            <ul className="flex flex-col divide-y divide-line">
              {principals.map((principal) => (
                <PrincipalMappingRow
                  key={principal.sourceUserId}
                  principal={principal}
                  mappings={mappings}
                  onSelect={(person) => mapMember(principal.sourceUserId, person)}
                />
              ))}
            </ul>
            <p className="text-sm text-tertiary">{t('permissionMapping.note')}</p>
          </>
        )}
      </section>
    </Dialog>
  )
}

/**
 * Keyed by source user id; a member without a key is not mapped. Whole persons are kept instead of
 * bare ids because the picker takes one as its value.
 */
type Mappings = Readonly<Record<string, Person>>

/**
 * Members without a suggested id yield an empty array, which flatMap drops. The null defaults
 * stand before the spread so that the suggestion's own fields replace them: id '7' with the name
 * 'Ann' keeps its name and gains a null `avatarUrl`.
 */
function suggestedPermissionMappings({ principals = [] }: PackagePermissionInspection): Mappings {
  return Object.fromEntries(
    principals.flatMap(({ sourceUserId, suggestedTarget }) =>
      suggestedTarget?.id ? [[sourceUserId, { displayName: null, avatarUrl: null, ...suggestedTarget }]] : [],
    ),
  )
}

/**
 * A row gets the whole mapping, not just its own entry, to tell which accounts are taken
 * elsewhere. `onSelect` with null clears the row.
 */
interface PrincipalMappingRowProps {
  principal: PackagePrincipal
  mappings: Mappings
  onSelect(person: Person | null): void
}

function PrincipalMappingRow({ principal, mappings, onSelect }: PrincipalMappingRowProps) {
  const { t } = useTranslation()
  const { sourceUserId, username, displayName, email, workspaceRole, match, closedFolders = [] } = principal
  // An assigned account turns the line about closed folders from a warning into muted text.
  const isMapped = mappings[sourceUserId] !== undefined
  // Other values of `match`, or none at all, show the text for `none`, so an unexpected value does
  // not end up in a translation key.
  const isKnownMatch = match === 'email' || match === 'username' || match === 'ambiguous' || match === 'absent'
  // Labels the accounts assigned to other members, by account id, for the picker to disable. The
  // row's own account is left out, or its present choice would be disabled too. With a → 1 and b →
  // 2, row a gets a label for 2 and row b one for 1.
  const assignedUserLabels = useMemo(
    () =>
      new Map(
        Object.entries(mappings).flatMap(([source, { id }]) =>
          source === sourceUserId ? [] : [[id, t('permissionMapping.taken')] as const],
        ),
      ),
    [mappings, sourceUserId, t],
  )
  return (
    <li className="flex gap-4 py-3 max-md:flex-col max-md:gap-2">
      <div className="min-w-0 flex-1">
        <p className="flex flex-wrap items-center gap-1.5">
          <span className="font-medium">{userDisplayName({ displayName: displayName ?? null, username })}</span>
          <Badge>@{username}</Badge>
          <Badge tone="accent">{t(`permissionMapping.${workspaceRole ?? 'foldersOnly'}`)}</Badge>
        </p>
        {email && (
          <p title={email} className="truncate text-sm text-tertiary">
            {email}
          </p>
        )}
        <p className="text-sm text-tertiary">{t(`permissionMapping.${isKnownMatch ? match : 'none'}`)}</p>
        {closedFolders.length > 0 && (
          <p className={clsx('text-sm wrap-anywhere', isMapped ? 'text-tertiary' : 'text-warning')}>
            {t('permissionMapping.closed')}
            <IconText text={closedFolders.join(t('common.separator'))} />
          </p>
        )}
      </div>
      <div className="md:w-72">
        <UserPicker
          value={mappings[sourceUserId] ?? null}
          onChange={onSelect}
          disabledUserLabels={assignedUserLabels}
          placeholder={t('permissionMapping.search')}
          idPrefix={`member-${sourceUserId}`}
        />
      </div>
    </li>
  )
}
