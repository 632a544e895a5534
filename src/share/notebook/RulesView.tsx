/*
 * Lists the permission overrides set directly on this notebook and lets the user add, change or
 * delete them. The form at the top keeps its draft in local state and sends it through
 * `sharing.addRule`; the rows have no state of their own and call `changeRule` and `deleteRule`.
 * Those actions reload the shared data, and the new `rules` then flow back into both the list and
 * the picker's disabled users.
 */
import { GitBranch, Trash2 } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { OverridePermission } from '@/api/routes/publication'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { IconButton } from '@/ui/IconButton'
import { Select } from '@/ui/Select'
import { UserPicker } from '@/workspace/UserPicker'
import type { Person } from '@/workspace/userDisplayName'
import { isFlagSet } from './records'
import type { NotebookSharing } from './useNotebookSharing'
import './texts'

/**
 * The order here is the order in the select boxes. Each value is also a `notebookSharing` text
 * key, so a new permission needs a text as well.
 */
const permissions: readonly OverridePermission[] = ['none', 'read', 'comment', 'write', 'manage']

/** Permission overrides for individual users. They take precedence over roles. */
export function RulesView({ sharing }: { sharing: NotebookSharing }) {
  const { t } = useTranslation()
  const { me, rules, inheritsFromParent, isBusy } = sharing
  const [person, setPerson] = useState<Person | null>(null)
  const [permission, setPermission] = useState<OverridePermission>('read')
  // A new rule starts with downloading allowed and resharing forbidden, unless the user changes
  // the boxes.
  const [mayDownload, setMayDownload] = useState(true)
  const [mayReshare, setMayReshare] = useState(false)
  // Shared by the form for a new rule and by the select box in each row.
  const options = permissions.map((value) => ({ value, label: t(`notebookSharing.${value}`) }))
  // Users with a rule can't be picked a second time; their rule is changed in the list instead.
  // The rules are set after the current user and win: if `me` is `u1` and there are rules for `u1`
  // and `u2`, both get the `hasRule` label, while without a rule `u1` gets `yourself`.
  const disabledUserLabels = useMemo(() => {
    const labels = new Map(me ? [[me.id, t('notebookSharing.yourself')]] : [])
    for (const { userId } of rules) labels.set(userId, t('notebookSharing.hasRule'))
    return labels
  }, [me, rules, t])

  // Success clears just the person. The permission and both checkboxes keep their values, so
  // several people can get the same rule in a row. After a failure the person stays selected for
  // another try.
  const addRule = async () => {
    if (person && (await sharing.addRule(person.id, permission, mayDownload, mayReshare))) setPerson(null)
  }
  // The user's own rule is listed, but its select box and delete button are disabled, so nobody
  // changes their own access from here. The other rows act at once: a new permission is sent as
  // soon as it is chosen, and deleting asks for no confirmation. The double negation before
  // `isAway` matters, because React would print a plain 0.
  return (
    <div className="flex flex-col gap-5 px-6 py-5 max-md:px-[18px]">
      <div className="flex gap-3 rounded-card bg-surface px-3 py-2.5">
        <GitBranch className="mt-0.5 size-4 shrink-0 text-tertiary" />
        <div>
          <p className="font-medium">{t('notebookSharing.inheritance')}</p>
          <p className="text-sm text-tertiary">
            {t('notebookSharing.nearest')}
            {t(inheritsFromParent ? 'notebookSharing.hasRulesAbove' : 'notebookSharing.isRoot')}
          </p>
        </div>
      </div>
      <div className="rounded-card border border-line p-3">
        <div className="flex flex-wrap gap-2">
          <Select<OverridePermission>
            value={permission}
            options={options}
            aria-label={t('notebookSharing.newPermission')}
            onValueChange={setPermission}
            className="w-36"
          />
          <div className="min-w-56 flex-1">
            <UserPicker
              value={person}
              onChange={setPerson}
              disabledUserLabels={disabledUserLabels}
              placeholder={t('notebookSharing.findForRule')}
              idPrefix="notebook-acl-user"
            />
          </div>
          <Button size="lg" busy={isBusy} disabled={!person} onClick={() => void addRule()}>
            {t(isBusy ? 'notebookSharing.adding' : 'notebookSharing.add')}
          </Button>
        </div>
        <div className="mt-2.5 flex flex-wrap gap-x-5 gap-y-2">
          <Checkbox checked={mayDownload} label={t('notebookSharing.allowDownload')} onCheckedChange={setMayDownload} />
          <Checkbox checked={mayReshare} label={t('notebookSharing.allowReshare')} onCheckedChange={setMayReshare} />
        </div>
      </div>
      <section>
        <h3 className="mb-1 font-semibold">{t('notebookSharing.rules')}</h3>
        {rules.length === 0 && <p className="py-6 text-center text-tertiary">{t('notebookSharing.noRules')}</p>}
        <ul className="divide-y divide-line">
          {rules.map((rule) => {
            // An empty display name also falls back to the username.
            const name = rule.displayName || rule.username
            // Puts the person's name into the labels of the row's controls. Otherwise a screen
            // reader would announce the same label in each row.
            const labelWithName = (key: 'roleOf' | 'deleteRule') => t(`notebookSharing.${key}`, { name })
            return (
              <li key={rule.userId} className="flex items-center gap-3 py-2">
                <div className="min-w-0 flex-1">
                  <p className="truncate font-medium">{name}</p>
                  <p className="text-sm text-tertiary">
                    {t(
                      isFlagSet(rule.allowDownload) ? 'notebookSharing.mayDownload' : 'notebookSharing.mayNotDownload',
                    )}
                    {' · '}
                    {t(isFlagSet(rule.allowReshare) ? 'notebookSharing.mayReshare' : 'notebookSharing.mayNotReshare')}
                    {!!rule.isAway && ` · ${t('notebookSharing.isAway')}`}
                  </p>
                </div>
                <Select
                  value={rule.permission}
                  options={options}
                  disabled={rule.userId === me?.id}
                  aria-label={labelWithName('roleOf')}
                  onValueChange={(next) => void sharing.changeRule(rule, next)}
                  className="w-32"
                />
                <IconButton
                  label={labelWithName('deleteRule')}
                  disabled={rule.userId === me?.id}
                  onClick={() => void sharing.deleteRule(rule)}
                >
                  <Trash2 />
                </IconButton>
              </li>
            )
          })}
        </ul>
      </section>
    </div>
  )
}
