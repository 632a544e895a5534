/*
 * Renders a labelled choice between the two roles. It keeps no state: the parent owns the value
 * and receives the new role through onChange, while the id from Field ties the label to the
 * select.
 */
import { useTranslation } from 'react-i18next'
import type { User } from '@/api/records'
import { Field } from '@/ui/Field'
import { Select } from '@/ui/Select'
import './texts'

export function RoleField({ value, onChange }: { value: User['role']; onChange(role: User['role']): void }) {
  const { t } = useTranslation()
  return (
    <Field label={t('userManagement.fieldRole')}>
      {(id) => (
        <Select
          id={id}
          value={value}
          options={[
            { value: 'user', label: t('userManagement.roleUser') },
            { value: 'admin', label: t('userManagement.roleAdmin') },
          ]}
          onValueChange={onChange}
        />
      )}
    </Field>
  )
}
