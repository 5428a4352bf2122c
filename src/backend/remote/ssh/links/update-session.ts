import type { AskpassHandle } from '../askpass/askpass-handle.ts'
import type { DialConfig } from '../dial-config.ts'
import { openProbingSession, type Probe, type ProbeAnswer } from '../session/probing-session.ts'
import { SpawnServerUnavailableError } from '../session/session-errors.ts'
import { SessionCommandExecutor } from '../session/session-executor.ts'
import type { RemoteSpawnSession } from '../session/spawn-session.ts'
import { HeldSessionExecutor } from './held-session-executor.ts'

export type UpdateSessionSpec = Probe & { remoteDirName: string }

/** How long a session stays open that nobody holds, because the next step of an install may be near. */
const idleMs = 30_000

/** One SSH session through which the commands of an install run, where clients can't share a connection. */
export interface UpdateSession {
  /** The answer of the probe with which the session began. */
  readonly answer: Promise<ProbeAnswer>
  /** Whether the host has started its spawn server. Fails when the session itself did. */
  readonly ready: Promise<boolean>
  readonly isOver: boolean
  /** Present once `ready` was true. */
  readonly executor: HeldSessionExecutor | undefined
  /** Keeps the session open. Answers a function that lets go of it. */
  hold(): () => void
  end(): Promise<void>
}

export function startUpdateSession(
  config: DialConfig,
  askpass: AskpassHandle | undefined,
  spec: UpdateSessionSpec,
  signal: AbortSignal,
): UpdateSession {
  const probing = openProbingSession(config, askpass, spec, signal)
  let session: RemoteSpawnSession | undefined
  let executor: HeldSessionExecutor | undefined
  let holds = 0
  let ending: Promise<void> | undefined
  let idleTimer: NodeJS.Timeout | undefined

  const end = () => {
    clearTimeout(idleTimer)
    return (ending ??= probing.end())
  }
  const hold = () => {
    holds += 1
    clearTimeout(idleTimer)
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      holds -= 1
      if (holds === 0) idleTimer = setTimeout(() => void end(), idleMs).unref()
    }
  }
  const ready = probing.answer.then(async () => {
    try {
      session = await probing.openSpawnSession()
    } catch (err) {
      if (err instanceof SpawnServerUnavailableError && err.reason === 'unavailable') return false
      throw err
    }
    executor = new HeldSessionExecutor(new SessionCommandExecutor(session, signal), hold)
    return true
  })
  ready.catch(() => {})

  return {
    answer: probing.answer,
    ready,
    get isOver() {
      return ending !== undefined || session?.isEnded === true
    },
    get executor() {
      return executor
    },
    hold,
    end,
  }
}
