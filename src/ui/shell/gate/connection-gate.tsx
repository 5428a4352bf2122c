import { useEffect, useState, useSyncExternalStore, type ReactNode } from 'react'
import { serverPaths } from '#common/server/http.ts'
import { useBackendClient, type ConnectionState, type ServerConnection } from '#ui/foundation/client/backend-client.ts'
import { findConnectSite } from '#ui/foundation/client/connect-site.ts'
import { readPairingRefusal } from '#ui/foundation/client/session-token.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { SkyMessageScreen } from '../sky/sky-message-screen.tsx'
import './connection-gate.css'

/**
 * Shows the page, and says so when it is not live any more: an old state must never pass for the present one. What is on
 * screen stays there, for whoever was writing.
 */
export function ConnectionGate({ children }: { children: ReactNode }) {
  const { connection } = useBackendClient()
  return connection ? <ServedPage connection={connection}>{children}</ServedPage> : children
}

function ServedPage({ connection, children }: { connection: ServerConnection; children: ReactNode }) {
  const t = useTranslation()
  const state = useSyncExternalStore(connection.onState, connection.state)
  const [wasConnected, setWasConnected] = useState(false)
  if (state === 'connected' && !wasConnected) setWasConnected(true)
  const bridge = getHostBridge()
  // A desktop sees to the pages of its own windows.
  const isHeld = useReloadWhenBack(state === 'server-shutdown' && bridge?.bindingKind !== 'remote')

  const host = bridge?.remote?.connection?.name
  const end = isHeld ? 'stale' : describeEnd(state)
  const texts = end && { title: t(`connection.${end}.title`), body: t(`connection.${end}.detail`) }
  if (texts && !wasConnected) return <SkyMessageScreen {...texts} />
  return (
    <>
      {(texts || state === 'reconnecting') && (
        <div className="connection-notice" role="status" data-slot="connection-notice">
          {texts ? `${texts.title}. ${texts.body}` : host ? t('connection.lostHost', { host }) : t('connection.lost')}
        </div>
      )}
      {children}
    </>
  )
}

function describeEnd(state: ConnectionState): 'refused' | 'revoked' | 'stopped' | 'unpaired' | undefined {
  if (state !== 'revoked') return state === 'server-shutdown' ? 'stopped' : undefined
  if (readPairingRefusal()) return 'refused'
  return findConnectSite() ? 'unpaired' : 'revoked'
}

const lookEveryMs = 3000

/**
 * A server that was told to stop is often started again soon. What the person has not saved can be saved there first; answers
 * whether the page waits for that.
 */
function useReloadWhenBack(isStopped: boolean): boolean {
  const [isHeld, setHeld] = useState(false)
  useEffect(() => {
    if (!isStopped) return
    const timer = setInterval(() => {
      fetch(serverPaths.health).then(
        ({ ok }) => {
          const isNeeded = isPageNeeded()
          setHeld(ok && isNeeded)
          if (ok && !isNeeded) location.reload()
        },
        () => setHeld(false),
      )
    }, lookEveryMs)
    return () => clearInterval(timer)
  }, [isStopped])
  return isHeld
}
