import type { WindowConnectionState } from '#common/remote/window-connection-state.ts'
import { compareVersions } from '#common/text/version-order.ts'

/** The host's server offers more to pages than this application does. */
export const isAppOlder = (state: WindowConnectionState | null): boolean => {
  const { shell, server } = state?.versionMismatch ?? {}
  return shell !== undefined && server !== undefined && compareVersions(server, shell) > 0
}

/** Whether this application can install another build on the host than the one that runs there. */
export const hasOtherBuild = (state: WindowConnectionState | null): boolean => {
  const { daemon, available } = state?.buildIds ?? {}
  return daemon !== undefined && available !== undefined && daemon !== available
}

export const hasServerUpdate = (state: WindowConnectionState | null): boolean =>
  hasOtherBuild(state) && !isAppOlder(state)
