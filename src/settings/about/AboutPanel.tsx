/*
 * Builds the about page from translated texts, the app version, the version panel and two entries
 * that open dialogs. One state value names the open dialog, the entries set it, and both dialogs
 * share a `close` that resets it to null. The link to the source appears just when the build
 * supplies a homepage.
 */
import { BookOpen, Check, ChevronRight, ExternalLink, type LucideIcon, Sparkles } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { APP_VERSION } from '@/lib/appVersion'
import { AuthorStoryModal } from './AuthorStoryModal'
import { VersionInfoPanel } from './VersionInfoPanel'
import { WhatsNewModal } from './WhatsNewModal'
import '../texts'

/**
 * The order here is the order on the page. Each key is also the end of a text key, so
 * 'featureSync' shows `about.featureSync`, and a new entry needs a text to match.
 */
const featureKeys = ['featureEditor', 'featureAI', 'featureMindMap', 'featureSync', 'featureSelfHost'] as const
/** The homepage in `package.json`. '' if there is none. */
const homepage: string | undefined = import.meta.env.SORNA_HOMEPAGE

export function AboutPanel() {
  const { t } = useTranslation()
  // A single value instead of two booleans means that both dialogs can't be open at once. With
  // 'news', the first gets `open` as true and the second as false. Both stay mounted while closed,
  // which lets `AuthorStoryModal` keep the texts it has loaded for the next opening. Mounting them
  // on demand would load the story again each time.
  const [openModal, setOpenModal] = useState<'news' | 'story' | null>(null)
  const close = () => setOpenModal(null)
  return (
    <div className="flex flex-col gap-7">
      <header className="flex flex-col items-center gap-1 pt-2 text-center">
        <img src={`${import.meta.env.BASE_URL}sorna-note-icon.svg`} alt="" className="mb-2 size-14" />
        <h2 className="font-semibold text-xl tracking-tight">{t('about.appName')}</h2>
        <p className="text-tertiary">{t('about.slogan')}</p>
        <p className="mt-2 rounded-full border border-line px-2.5 py-0.5 text-secondary text-sm tabular-nums">
          {t('about.version')} {APP_VERSION}
        </p>
      </header>
      <VersionInfoPanel />
      <p className="text-secondary leading-relaxed">{t('about.description')}</p>
      <section>
        <h3 className="font-semibold text-md">{t('about.features')}</h3>
        <ul className="mt-2.5 grid gap-x-6 gap-y-2 sm:grid-cols-2">
          {featureKeys.map((ability) => (
            <li key={ability} className="flex gap-2 text-secondary">
              <Check className="mt-0.5 size-4 shrink-0 text-success" />
              {t(`about.${ability}`)}
            </li>
          ))}
        </ul>
      </section>
      <div className="divide-y divide-line border-line border-y">
        <div className="flex items-center gap-3 py-3">
          <div className="flex-1">
            <p className="font-medium">{t('about.openSource')}</p>
            <p className="text-sm text-tertiary">{t('about.license')}</p>
          </div>
          {homepage && (
            <a
              href={homepage}
              target="_blank"
              rel="noopener noreferrer"
              data-variant="outline"
              data-size="md"
              className="ui-button"
            >
              <ExternalLink />
              {t('about.source')}
            </a>
          )}
        </div>
        <Entry
          icon={Sparkles}
          title={t('about.changelog')}
          description={t('about.changelogDesc')}
          action={t('about.viewChangelog')}
          onClick={() => setOpenModal('news')}
        />
        <Entry
          icon={BookOpen}
          title={t('about.authorStory')}
          description={t('about.authorStoryDesc')}
          action={t('about.authorStoryAction')}
          onClick={() => setOpenModal('story')}
        />
      </div>
      <p className="text-center text-quaternary text-sm">{t('about.madeWith')}</p>
      <WhatsNewModal open={openModal === 'news'} onClose={close} />
      <AuthorStoryModal open={openModal === 'story'} onClose={close} />
    </div>
  )
}

/**
 * `action` is a text at the right edge, not a second button: the whole row is one click target
 * that calls `onClick`.
 */
interface EntryProps {
  icon: LucideIcon
  title: string
  description: string
  action: string
  onClick(): void
}

/**
 * The row is a real button, so it can be reached and pressed from the keyboard. Its parts are
 * spans styled as blocks because HTML allows no `p` or `div` inside a button. The icon is renamed
 * to `Icon` since JSX treats a lowercase tag as an HTML element.
 */
function Entry({ icon: Icon, title, description, action, onClick }: EntryProps) {
  return (
    <button type="button" onClick={onClick} className="flex w-full items-center gap-3 py-3 text-left hover:bg-hover">
      <Icon aria-hidden className="size-[18px] shrink-0 text-tertiary" />
      <span className="min-w-0 flex-1">
        <span className="block font-medium">{title}</span>
        <span className="block text-sm text-tertiary">{description}</span>
      </span>
      <span className="flex shrink-0 items-center gap-1 text-accent-strong">
        {action}
        <ChevronRight className="size-4" />
      </span>
    </button>
  )
}
