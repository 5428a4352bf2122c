import { useEffect, useState, type ComponentType, type ReactNode } from 'react'
import { parseServerVersion, pageBuildMeta, serverPaths } from '#common/server/http.ts'
import { pageVisibility } from '../cache/page-visibility.ts'
import type { ServerConnection } from '../client/backend-client.ts'
import { logFailure } from '../diagnostics/page-log.ts'
import { isPageNeeded } from '../unsaved-work.ts'
import { BootFallback } from './boot-fallback.tsx'
import { createBuildReloadGuard } from './build-reload.ts'
import { ResidencyFallback } from './lazy-module.tsx'

const versionKey = 'orvane.serverVersion'

/** Loads the page anew when its server becomes another build, and remembers that server's version for the gate below. */
export function followServerBuild({ onState, onServerBuild }: ServerConnection): void {
  let lastInputAt = 0
  let isComposing = false
  addEventListener('keydown', (event) => {
    lastInputAt = Date.now()
    isComposing = event.isComposing
  })
  const guard = createBuildReloadGuard({
    pageBuild: document.querySelector<HTMLMetaElement>(`meta[name="${pageBuildMeta}"]`)?.content ?? null,
    clock: {
      now: Date.now,
      setTimeout: (run, delayMs) => window.setTimeout(run, delayMs),
      clearTimeout: (timer) => window.clearTimeout(timer),
    },
    visibility: pageVisibility,
    isAttended: () => document.hasFocus(),
    isNeeded: isPageNeeded,
    input: { isComposing: () => isComposing, lastInputAt: () => lastInputAt },
    storage: sessionStorage,
    async reload() {
      await rememberServerVersion()
      // Somebody may have sent a prompt meanwhile.
      if (isPageNeeded()) return false
      location.reload()
      return true
    },
  })
  onServerBuild((report) => guard.serverBuild(report))
  onState((state) => state !== 'connected' && guard.connectionLost())
}

const answerLimitMs = 5000

async function rememberServerVersion(): Promise<void> {
  const response = await fetch(serverPaths.version, { signal: AbortSignal.timeout(answerLimitMs) })
  const version = parseServerVersion(await response.json())?.version
  if (version) sessionStorage.setItem(versionKey, version)
}

/** The remembered version, if it isn't this page's. A page that fits its server has no more use for it. */
function takeOtherVersion(appVersion: string): string | null {
  const server = sessionStorage.getItem(versionKey)
  if (server !== appVersion) return server
  sessionStorage.removeItem(versionKey)
  return null
}

export interface BuildMismatch {
  server: string
  app: string
  isRetrying: boolean
  onRetry: () => void
}

interface BuildMismatchGateProps {
  appVersion: string
  Screen: ComponentType<BuildMismatch>
  children: ReactNode
}

/** In place of a page that is not of its server's version even after it was loaded anew. */
export function BuildMismatchGate({ appVersion, Screen, children }: BuildMismatchGateProps) {
  const [server, setServer] = useState(() => takeOtherVersion(appVersion))
  const [isSure, setSure] = useState(server === null)
  const [isRetrying, setRetrying] = useState(false)
  useEffect(() => {
    if (isSure) return
    // What was remembered may be older than this page, which a person can load anew as well.
    const check = rememberServerVersion().finally(() => {
      setServer(takeOtherVersion(appVersion))
      setSure(true)
    })
    logFailure('reading the version of the server', check)
  }, [isSure, appVersion])
  if (server === null) return children
  if (!isSure) return <BootFallback />
  const loadAgain = async () => {
    setRetrying(true)
    await rememberServerVersion().finally(() => setRetrying(false))
    location.reload()
  }
  return (
    <ResidencyFallback fallback={<BootFallback />}>
      <Screen
        server={server}
        app={appVersion}
        isRetrying={isRetrying}
        onRetry={() => logFailure('loading the page anew', loadAgain())}
      />
    </ResidencyFallback>
  )
}
