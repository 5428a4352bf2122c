import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { SwitchTarget } from '#common/remote/remote-bridge.ts'

/** A host that the window could show: of another machine's page, only its name is known. */
export type SwitchableHost = Pick<ConnectionConfig, 'id' | 'name' | 'type' | 'accent'> & Partial<ConnectionConfig>

export interface SwitchRow {
  config: SwitchableHost
  /** A window that shows that host already. */
  openWindowId: number | null
}

/** A window of this desktop. */
export interface FleetWindow {
  id: number
  /** The host that it shows; null for this computer. */
  remote: { configId: string } | null
  focusWindowId: number
}

export interface SwitchRowsInput {
  saved: readonly ConnectionConfig[]
  switchTargets: readonly SwitchTarget[]
  /** The id of the host that the window shows. */
  currentId: string | undefined
  isHostWindow: boolean
  fleetEntries: readonly FleetWindow[]
  selfId: number | null
}

export function buildSwitchRows(input: SwitchRowsInput): SwitchRow[] {
  const { saved, switchTargets, currentId, isHostWindow, fleetEntries, selfId } = input
  if (isHostWindow) {
    return switchTargets
      .filter(({ id }) => id !== currentId)
      .map(({ focusWindowId, ...config }) => ({ config, openWindowId: focusWindowId }))
  }
  const others = fleetEntries.filter(({ id }) => id !== selfId)
  return saved
    .filter(({ id }) => id !== currentId)
    .map((config) => ({
      config,
      openWindowId: others.find(({ remote }) => remote?.configId === config.id)?.focusWindowId ?? null,
    }))
}

export type SwitchAction = { kind: 'show-window'; windowId: number } | { kind: 'switch-by-id' | 'connect' }

export function switchAction(openWindowId: number | null, isHostWindow: boolean): SwitchAction {
  if (openWindowId !== null) return { kind: 'show-window', windowId: openWindowId }
  return { kind: isHostWindow ? 'switch-by-id' : 'connect' }
}

/** The settings of one host. */
export const remoteEnvironmentsHostRoute = (hostId: string): string =>
  `/settings/remote-environments?host=${encodeURIComponent(hostId)}`
