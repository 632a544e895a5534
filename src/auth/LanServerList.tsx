/*
 * Searches the local network for servers and passes the chosen one's address to the parent. The
 * outer component checks whether discovery is available, so that elsewhere the inner one isn't
 * mounted and no search starts. `useLanServers` owns the search: it listens to the source, starts
 * it, and stops it on unmount or before a new scan. Lists from the source replace the previous
 * one, and their first server may be selected without a click.
 */
import clsx from 'clsx'
import { ChevronDown, Network, Server } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { bracketIpv6Host, type ServerUrlParts } from '@/api/serverAddress'
import type { LanServerRecord } from '@/platform/desktopBridge'
import { Spinner } from '@/ui/Spinner'
import { getLanDiscoverySource, lanServerHost, lanServerToParts } from './lanDiscovery'
import './texts'

interface LanServerListProps {
  /** If true, the first server found is selected automatically. */
  currentHostIsEmpty: boolean
  onSelect(parts: ServerUrlParts): void
}

/**
 * Milliseconds until an empty list is reported as "not found". The search itself goes on, and a
 * server found later clears that message.
 */
const searchTimeout = 5000

/** Renders nothing in browsers, which can't discover servers. */
export function LanServerList(props: LanServerListProps) {
  return getLanDiscoverySource().isAvailable() && <FoundServers {...props} />
}

function FoundServers({ currentHostIsEmpty, onSelect }: LanServerListProps) {
  const { t } = useTranslation()
  // The returned value tells the hook whether the server was taken. While a host is entered it is
  // false, so if the user clears the field, the next update can still fill it in.
  const { servers, isRunning, hasTimedOut, rescan } = useLanServers((first) => {
    if (currentHostIsEmpty) onSelect(lanServerToParts(first))
    return currentHostIsEmpty
  })
  // Folding hides the list but doesn't stop the search, which belongs to this component.
  const [isOpen, setOpen] = useState(true)
  const rescanLink = (
    <button type="button" onClick={rescan} className="text-accent-strong hover:underline">
      {t('lanServers.rescan')}
    </button>
  )
  return (
    <section className="rounded-card border border-line text-sm">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex h-9 w-full items-center gap-2 rounded-card px-2.5 text-secondary hover:bg-hover"
      >
        <Network className="size-4 text-tertiary" />
        <span className="font-medium">{t('lanServers.title')}</span>
        {servers.length > 0 && <span className="text-tertiary tabular-nums">{servers.length}</span>}
        <ChevronDown className={clsx('ml-auto size-4 text-tertiary transition-transform', !isOpen && '-rotate-90')} />
      </button>
      {isOpen && (
        <div className="flex flex-col items-start gap-1.5 px-2.5 pb-2.5 text-tertiary">
          {!isRunning && <p>{t('lanServers.unavailable')}</p>}
          {isRunning && servers.length === 0 && hasTimedOut && <p>{t('lanServers.notFound')}</p>}
          {isRunning && servers.length === 0 && !hasTimedOut && (
            <p role="status" className="flex items-center gap-2">
              <Spinner className="size-3.5" />
              {t('lanServers.scanning')}
            </p>
          )}
          {isRunning && servers.length > 0 && (
            <ul className="-mx-1 self-stretch">
              {servers.map((server) => (
                <li key={server.name || `${server.host}:${server.port}`}>
                  <FoundServer
                    server={server}
                    actionLabel={t('lanServers.use')}
                    onClick={() => onSelect(lanServerToParts(server))}
                  />
                </li>
              ))}
            </ul>
          )}
          {isRunning && (servers.length > 0 || hasTimedOut) && rescanLink}
        </div>
      )}
    </section>
  )
}

function FoundServer({
  server,
  actionLabel,
  onClick,
}: {
  server: LanServerRecord
  actionLabel: string
  onClick(): void
}) {
  // Empty names are skipped too, so the host is the last resort.
  const name = server.name || server.txt.name || lanServerHost(server)
  // Brackets keep the colons of an IPv6 host apart from the one before the port.
  const address = `${bracketIpv6Host(lanServerHost(server))}:${server.port}`
  // A `txt.v` of '1.2' gives 'v1.2'. Without it the text is empty, and the tooltip leaves out the
  // gap before it.
  const version = server.txt.v ? `v${server.txt.v}` : ''
  return (
    <button
      type="button"
      title={`${name}\n${address}${version && `  ${version}`}`}
      onClick={onClick}
      className="ui-host flex min-h-10 w-full items-center gap-2.5 rounded-button px-1.5 py-1 text-left hover:bg-hover"
    >
      <Server className="size-4 shrink-0 text-tertiary" />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium text-primary">{name}</span>
        <span className="block truncate text-tertiary tabular-nums">
          {address} {version}
        </span>
      </span>
      <span className="ui-tools text-accent-strong">{actionLabel}</span>
    </button>
  )
}

/** Calls `selectFirst` with the first server of each list until it returns true. */
function useLanServers(selectFirst: (server: LanServerRecord) => boolean) {
  const [source] = useState(getLanDiscoverySource)
  const [servers, setServers] = useState<readonly LanServerRecord[]>([])
  // Assumed until the source answers, so "scanning" appears first and not "unavailable".
  const [isRunning, setRunning] = useState(true)
  const [hasTimedOut, setTimedOut] = useState(false)
  // The number itself isn't shown: raising it makes the effect stop the old search and begin
  // another.
  const [scanCount, setScanCount] = useState(0)
  // Sees the props of the latest render without being a dependency, so typing a host doesn't
  // restart the search.
  const onFirstServer = useEffectEvent(selectFirst)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each search begins anew
  useEffect(() => {
    let isCurrent = true
    // Belongs to one search, so a rescan may select a server again.
    let isPicked = false
    setServers([])
    setTimedOut(false)
    // Listens before starting, so that no early update is missed.
    const stopListening = source.onUpdate((list) => {
      if (!isCurrent) return
      setServers(list)
      const [first] = list
      if (!first) return
      setTimedOut(false)
      if (!isPicked) isPicked = onFirstServer(first)
    })
    void source.start().then(({ available }) => isCurrent && setRunning(available))
    const timer = setTimeout(() => setTimedOut(true), searchTimeout)
    return () => {
      // Updates and the answer to `start` may still arrive after this; the flag keeps them from
      // changing the state of a newer search.
      isCurrent = false
      clearTimeout(timer)
      stopListening()
      void source.stop()
    }
  }, [source, scanCount])

  return { servers, isRunning, hasTimedOut, rescan: () => setScanCount((before) => before + 1) }
}
