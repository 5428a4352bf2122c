import { classifyProviderWarning, type ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ConnectionSignIn, SignInState } from '#common/providers/read-health.ts'
import type { ReadHealthObservation } from '../records/list-coverage.ts'
import type { ConnectionTarget } from './read-targets.ts'

/** A provider, or one of its connections. */
export interface AuthTarget {
  providerId: ProviderId
  tokenId?: string
}

interface Refusal {
  warning: ProviderWarning
  count: number
  retryAt: number
}

interface Connection {
  providerId: ProviderId
  /** Refused reads by feature, because a token may lack the right to one kind of read only. */
  refusals: Map<string, Refusal>
  state?: SignInState
  /** When the newest read began that showed whether the token works. */
  judgedAt: number
}

const firstHoldMs = 5 * 60_000
const longestHoldMs = 60 * 60_000

/** Holds back reads whose token was refused a short while ago, because hosts lock accounts that keep trying. */
export function createAuthSuppression(onChange: () => void) {
  const connections = new Map<string, Connection>()
  /** When the present tokens came into force. Reads that began earlier say nothing about them. */
  let generationStart = -Infinity

  function setState(connection: Connection, state: SignInState | undefined) {
    if (connection.state === state) return
    connection.state = state
    onChange()
  }

  function release(connection: Connection) {
    for (const refusal of connection.refusals.values()) refusal.retryAt = 0
  }

  const select = (targets: readonly AuthTarget[] | undefined) =>
    [...connections].filter(
      ([id, { providerId }]) =>
        targets?.some((target) => target.providerId === providerId && (target.tokenId ?? id) === id) ?? true,
    )

  return {
    partition<Target extends ConnectionTarget>(feature: string, targets: readonly Target[]) {
      const refusalOf = ({ connectionId }: Target) => connections.get(connectionId)?.refusals.get(feature)
      const suppressed = targets.filter((target) => Date.now() < (refusalOf(target)?.retryAt ?? 0))
      const active = targets.filter((target) => !suppressed.includes(target))
      for (const connection of active.map(({ connectionId }) => connections.get(connectionId))) {
        if (connection?.state) setState(connection, 'renewing')
      }
      return { active, suppressed, startedAt: performance.now() }
    },

    /** The warning of the refused read, which also stands for reads that are held back. */
    syntheticWarning: (feature: string, { connectionId }: ConnectionTarget) =>
      connections.get(connectionId)?.refusals.get(feature)?.warning,

    observe: (
      feature: string,
      probed: readonly ConnectionTarget[],
      warnings: readonly ProviderWarning[],
      { answeredConnectionIds = [], startedAt = performance.now() }: ReadHealthObservation,
    ): void => {
      for (const { providerId, connectionId } of probed) {
        const connection = connections.getOrInsertComputed(connectionId, () => ({
          providerId,
          refusals: new Map(),
          judgedAt: -Infinity,
        }))
        const warning = warnings.find((own) => own.tokenId === connectionId && classifyProviderWarning(own) === 'auth')
        const isNewest = startedAt >= Math.max(connection.judgedAt, generationStart)
        if (startedAt < generationStart || !(warning || answeredConnectionIds.includes(connectionId))) {
          if (connection.state) setState(connection, 'refused')
          continue
        }
        const before = connection.refusals.get(feature)
        if (warning) {
          const count = (before?.count ?? 0) + 1
          connection.refusals.set(feature, {
            warning,
            count,
            retryAt: Date.now() + Math.min(firstHoldMs * 2 ** (count - 1), longestHoldMs),
          })
        } else if (connection.refusals.delete(feature)) release(connection)
        if (!isNewest) continue
        connection.judgedAt = startedAt
        setState(connection, warning ? 'refused' : undefined)
      }
    },

    /** Makes the next read try the tokens again, because the person asked for it. */
    release(targets?: readonly AuthTarget[]): void {
      for (const [, connection] of select(targets)) release(connection)
    },

    /** Forgets refusals, because the tokens were replaced or removed. */
    forget(targets?: readonly AuthTarget[]): void {
      generationStart = performance.now()
      for (const [id, { state }] of select(targets)) {
        connections.delete(id)
        if (state) onChange()
      }
    },

    signIns: (): ConnectionSignIn[] =>
      [...connections].flatMap(([tokenId, { providerId, state }]) => (state ? [{ providerId, tokenId, state }] : [])),
  }
}

export type AuthSuppression = ReturnType<typeof createAuthSuppression>
