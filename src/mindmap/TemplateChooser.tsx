/*
 * Shows the entries of `mindMapTemplates` as a grid of buttons in a dialog that stays open while
 * it is mounted. A click just hands the template to `onChoose`; the dialog doesn't close itself,
 * so the parent has to unmount it after a choice as well as on `onClose`.
 */
import { useTranslation } from 'react-i18next'
import { Dialog } from '@/ui/Dialog'
import { type MindMapTemplate, mindMapTemplates } from './templates'
import './texts'

export function TemplateChooser({ onChoose, onClose }: { onChoose(template: MindMapTemplate): void; onClose(): void }) {
  const { t } = useTranslation()
  return (
    <Dialog open size="sm" title={t('mindMap.chooseTemplate')} onOpenChange={onClose}>
      <div className="grid grid-cols-2 gap-2 sm:grid-cols-3">
        {mindMapTemplates.map((template) => (
          <button
            key={template.nameKey}
            type="button"
            onClick={() => onChoose(template)}
            className="flex flex-col items-center gap-1.5 rounded-card border border-line px-2 py-4 font-medium text-secondary hover:border-line-strong hover:bg-hover hover:text-primary"
          >
            <span aria-hidden className="text-2xl">
              {template.icon}
            </span>
            {t(template.nameKey)}
          </button>
        ))}
      </div>
    </Dialog>
  )
}
