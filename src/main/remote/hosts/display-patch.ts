import { isRecord } from '#common/json/read.ts'
import {
  isAccentColor,
  parseConnectionConfig,
  type ConnectionConfig,
  type ConnectionDisplayPatch,
} from '#common/remote/connection-config.ts'

const patchKeys: readonly string[] = ['accent', 'notificationsMuted'] satisfies (keyof ConnectionDisplayPatch)[]

/**
 * What is to change of a host's display. Undefined for what holds anything else: it comes from the page of another
 * machine.
 */
export function parseDisplayPatch(value: unknown): ConnectionDisplayPatch | undefined {
  if (!isRecord(value) || Object.keys(value).some((key) => !patchKeys.includes(key))) return undefined
  const { accent, notificationsMuted } = value
  if (accent !== undefined && accent !== null && !isAccentColor(accent)) return undefined
  if (notificationsMuted !== undefined && typeof notificationsMuted !== 'boolean') return undefined
  return { ...(accent !== undefined && { accent }), ...(notificationsMuted !== undefined && { notificationsMuted }) }
}

export type DisplayPatchAnswer =
  | { config: ConnectionConfig }
  /** `unbound`: the window shows no saved connection. */
  | { refuse: 'unbound' | 'unknown-host' | 'invalid-patch' }

/** `configId` is that of the connection to which the window is bound. */
export function applyDisplayPatch(
  configId: string | undefined,
  saved: readonly ConnectionConfig[],
  value: unknown,
): DisplayPatchAnswer {
  if (!configId) return { refuse: 'unbound' }
  const config = saved.find(({ id }) => id === configId)
  if (!config || config.builtin) return { refuse: 'unknown-host' }
  const patch = parseDisplayPatch(value)
  if (!patch) return { refuse: 'invalid-patch' }
  return { config: parseConnectionConfig({ ...config, ...patch }) }
}
