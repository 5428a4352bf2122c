import { recordOf, textOf } from '#common/json/read.ts'
import { reconnectCauses, type PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'

const maxDetailLength = 2000
const maxNameLength = 200

/**
 * What a window waits for. Undefined when a required field is missing; an optional one is kept only when it is what it
 * should be.
 */
export function parsePendingReconnect(value: unknown): PendingReconnect | undefined {
  const { configId, postConnectRoute, cause, detail, name } = recordOf(value) ?? {}
  if (typeof configId !== 'string' || typeof postConnectRoute !== 'string') return undefined
  const knownCause = reconnectCauses.find((each) => each === cause)
  return {
    configId,
    postConnectRoute,
    ...(knownCause && { cause: knownCause }),
    ...(typeof detail === 'string' && detail.length <= maxDetailLength && { detail }),
    ...(isConnectionName(name) && { name }),
  }
}

/** Whether a name is one line that says something. */
const isConnectionName = (name: unknown): name is string =>
  !!textOf(name)?.trim() && String(name).length <= maxNameLength && !/[\p{Cc}\u2028\u2029]/u.test(String(name))
