import { useEffect, useState } from 'react'
import { getServerUrl } from '@/api'
import { fetchRegisterConfig } from '@/api/registration'
import type { ServerUrlParts } from '@/api/serverAddress'
import { emptyServer } from '@/api/serverAddress'
import { type ConnectionStatus, checkServer, getInitialServer } from './serverCheck'

export type LoginServer = ReturnType<typeof useLoginServer>

/** The server to sign in to. Only shells and separate clients can change it. */
export function useLoginServer(isClientMode: boolean) {
  const [{ parts, status }, setServer] = useState(() =>
    isClientMode ? getInitialServer() : { parts: emptyServer, status: 'idle' as ConnectionStatus },
  )

  const check = async () => {
    setServer({ parts, status: 'checking' })
    const result = await checkServer(parts)
    // The result doesn't apply if the address was edited meanwhile.
    setServer((before) => (before.parts === parts ? { parts, status: 'url' in result ? 'ok' : 'fail' } : before))
    return result
  }

  return {
    parts,
    status,
    check,
    change: (next: ServerUrlParts, nextStatus: ConnectionStatus = 'idle') =>
      setServer({ parts: next, status: nextStatus }),
    setStatus: (next: ConnectionStatus) => setServer((before) => ({ ...before, status: next })),
  }
}

/** Loads again when the server changes. Until the first response, registration counts as allowed. */
export function useRegisterConfig(isClientMode: boolean, status: ConnectionStatus) {
  const [config, setConfig] = useState({ allowRegistration: true, hasUsers: true })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a successful check changes the server
  useEffect(() => {
    let isCurrent = true
    void fetchRegisterConfig((isClientMode && getServerUrl()) || undefined).then((answer) => {
      if (!isCurrent) return
      const hasUsers = answer.hasUsers === undefined || answer.hasUsers || (answer.userCount ?? 0) > 0
      setConfig({ allowRegistration: answer.allowRegistration, hasUsers })
    })
    return () => {
      isCurrent = false
    }
  }, [isClientMode, status])

  return config
}
