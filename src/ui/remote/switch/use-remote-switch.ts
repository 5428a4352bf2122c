/*
 * Gathers the hosts a window can switch to and carries out the switch. Saved connections and
 * switch targets are joined into rows by `buildSwitchRows`; `switchTo` then asks `switchAction`
 * whether to focus an open window, connect, or switch by id. Whether this window itself shows a
 * host decides both where the rows come from and which mutations run.
 */
import { useMemo } from 'react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useConnectSavedHere, useConnectSavedWindow, useOpenTargetHere, useOpenTargetWindow } from '../data/actions.ts'
import { useSavedConnections, useSwitchTargets } from '#ui/work/machines/reads.ts'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'
import { reportConnectFailure } from '../data/report-connect-failure.ts'
import { useWindowConnection, useWindowConnectionState } from '../data/window-values.ts'
import { buildSwitchRows, switchAction, type FleetWindow, type SwitchRow } from './switch-rows.ts'

export interface RemoteSwitch {
  rows: readonly SwitchRow[]
  /** The window shows a host, and can come back to this computer. */
  switchToLocal?: () => void
  switchTo: (row: SwitchRow, options?: { newWindow?: boolean }) => void
}

/** Which other machines the window can show, and the way there. */
export function useRemoteSwitch(enabled = true): RemoteSwitch {
  const t = useTranslation()
  const isHostWindow = getHostBridge()?.bindingKind === 'remote'
  const connection = useWindowConnection()
  // A host's page that outlives its connection can have it back.
  const isLost = useWindowConnectionState()?.phase === 'disconnected'
  // The current host is left out of the rows. After a disconnect this becomes undefined unless the
  // window still has a connection, so the lost host is listed and can be picked again. Otherwise
  // the bridge's id fills in where there is no window connection.
  const currentId = connection?.id ?? (isLost ? undefined : getRemoteBridge()?.connection?.configId)
  // A host window builds its rows from the switch targets alone, so it doesn't read the saved
  // connections.
  const { data: saved } = useSavedConnections(enabled && !isHostWindow)
  const { data: switchTargets } = useSwitchTargets(enabled)
  const [openHere, openWindow] = [useOpenTargetHere(), useOpenTargetWindow()]
  const [connectHere, connectWindow] = [useConnectSavedHere(), useConnectSavedWindow()]

  const rows = useMemo(() => {
    // A target without a window adds no entry. Target `a` with `focusWindowId` 7 becomes an entry
    // for window 7 showing `a`, and the saved row `a` then gets `openWindowId` 7.
    const fleetEntries = (switchTargets ?? []).flatMap(({ id: configId, focusWindowId }): FleetWindow[] =>
      focusWindowId === null ? [] : [{ id: focusWindowId, remote: { configId }, focusWindowId }],
    )
    return buildSwitchRows({
      saved: saved ?? [],
      switchTargets: switchTargets ?? [],
      currentId,
      isHostWindow,
      fleetEntries,
      // The desktop leaves the asking window out.
      selfId: null,
    })
  }, [saved, switchTargets, currentId, isHostWindow])

  function switchTo({ config, openWindowId }: SwitchRow, { newWindow = false } = {}): void {
    const action = switchAction(openWindowId, isHostWindow)
    // The rows of a local window are the saved connections themselves.
    const request = { config: config as ConnectionConfig }
    // The indicator shows a failure of this window's own connect.
    const onError = reportConnectFailure(config)
    // An open window wins over `newWindow`: it is brought to the front and no second one is made.
    // `Promise.resolve` gives `logFailure` a promise even where the bridge has no `focusWindow`.
    if (action.kind === 'show-window') {
      logFailure('showing a window', Promise.resolve(getHostBridge()?.window?.focusWindow?.(action.windowId)))
    } else if (action.kind === 'connect') {
      // Only a local window comes this way, and only this request says that the person may be
      // asked something. The switch by id below is sent without prompts.
      const asking = { ...request, prompts: { mayAsk: true } }
      // `mutateAsync` hands back a promise, so a failure to open another window can be reported
      // from here. `mutate` returns none.
      if (newWindow) openWindow.mutateAsync(asking).catch(onError)
      else openHere.mutate(asking)
    } else if (newWindow) connectWindow.mutateAsync(request).catch(onError)
    else connectHere.mutate(request)
  }

  const disconnect = getRemoteBridge()?.disconnect
  // `switchToLocal` is left out, not set to undefined, unless the window shows a host and the
  // bridge can disconnect. Its presence tells callers that the way back exists.
  return {
    rows,
    switchTo,
    ...(isHostWindow &&
      disconnect && {
        switchToLocal() {
          disconnect().catch((err: unknown) => toast.error({ title: t('remote.popover.disconnectFailed'), cause: err }))
        },
      }),
  }
}
