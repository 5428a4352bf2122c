import { toAuthMethodDescriptor, type AdvertisedAuthMethod } from '#common/agents/auth-methods.ts'
import type { LaunchObstacle } from '#common/agents/launch-wait.ts'
import type { LaunchErrorCode } from '#common/session/record.ts'

/** The error of a request as pages receive it. */
export interface LaunchFailureWire {
  code: LaunchErrorCode
  message: string
  data?: Record<string, unknown>
}

/**
 * A start, resume or stop of an agent that failed for a known reason. The same code travels with the request that
 * failed and stays with the session, and pages choose their words by it.
 */
export abstract class LaunchFailure extends Error {
  abstract readonly code: LaunchErrorCode
  readonly data?: Record<string, unknown>

  toWire(): LaunchFailureWire {
    const { code, message, data } = this
    return { code, message, ...(data && { data }) }
  }
}

const accountUnknownMessages = {
  not_recorded:
    "Orvane did not record this conversation's account store and cannot safely resume it. This session, local " +
    'transcript and task binding are retained. Enable external session detection in Settings > Agents. In the ' +
    "original folder's session picker, verify the account, folder and preview, then choose Import session to open the " +
    'saved history separately. For 0.37.0 history, first select an available 0.37.0 executable. Import does not ' +
    'relink this session or transfer local-only messages.',
  unavailable:
    'The account store for this conversation could not be established. Keep the conversation, restore access to its ' +
    'account store, and retry.',
}

/** Nobody knows to which account the conversation belongs that is to be resumed. */
export class SessionAccountUnknownError extends LaunchFailure {
  override name = 'SessionAccountUnknownError'
  readonly code

  constructor(reason: keyof typeof accountUnknownMessages = 'unavailable') {
    super(accountUnknownMessages[reason])
    this.code = reason === 'not_recorded' ? ('conversation_store_unrecorded' as const) : ('account_unknown' as const)
  }
}

export class AdapterAuthRequiredError extends LaunchFailure {
  override name = 'AdapterAuthRequiredError'
  readonly code = 'auth_failed'
  readonly adapterId: string
  readonly adapterName: string
  readonly authMethods: readonly AdvertisedAuthMethod[]
  readonly agentMessage?: string
  override readonly data

  constructor(
    adapterId: string,
    adapterName: string,
    authMethods: readonly AdvertisedAuthMethod[],
    agentMessage?: string,
  ) {
    super(`${adapterName} requires authentication${agentMessage ? `: ${agentMessage}` : '.'}`)
    this.adapterId = adapterId
    this.adapterName = adapterName
    this.authMethods = authMethods
    this.agentMessage = agentMessage
    this.data = {
      adapterId,
      adapterName,
      authMethods: authMethods.map(toAuthMethodDescriptor),
      ...(agentMessage && { agentMessage }),
    }
  }
}

/**
 * Something that the launch needs is gone, or nobody can tell it now. Without it, the agent would run differently than
 * the user chose.
 */
export class LaunchNotReadyError extends LaunchFailure {
  override name = 'LaunchNotReadyError'
  readonly code = 'not_ready'
  override readonly data

  constructor(obstacles: readonly LaunchObstacle[]) {
    super(obstacles.map(({ reason }) => reason).join(' '))
    this.data = { obstacles }
  }
}

/** The agent program, or the runtime that runs its bridge, is not installed. */
export class AgentNotInstalledError extends LaunchFailure {
  override name = 'AgentNotInstalledError'
  readonly code = 'binary_missing'
  readonly agentId: string
  readonly adapterName: string
  override readonly data

  constructor(agentId: string, adapterName: string, message: string, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause })
    this.agentId = agentId
    this.adapterName = adapterName
    this.data = { adapterId: agentId, adapterName, detail: message }
  }
}

/** The installed program is too old, or otherwise not one that Orvane can work with. */
export class AgentRuntimeUnsupportedError extends LaunchFailure {
  override name = 'AgentRuntimeUnsupportedError'
  readonly code = 'incompatible_runtime'
  override readonly data

  constructor(adapterId: string, adapterName: string, message: string) {
    super(message)
    this.data = { adapterId, adapterName }
  }
}

const processSentence = (pid: number | undefined) => (pid === undefined ? '' : ` Process ID: ${pid}.`)

export class PreviousProcessRunningError extends LaunchFailure {
  override name = 'PreviousProcessRunningError'
  readonly code = 'previous_process_running'
  /** The program runs on the host of a Flatpak sandbox, out of our sight. */
  readonly hostBridged: boolean

  constructor(agentName: string, pid?: number, { hostBridged = false }: { hostBridged?: boolean } = {}) {
    super(
      hostBridged
        ? `To continue, close ${agentName} on this computer, then try again. It runs outside the Flatpak sandbox, where Orvane is unable to check whether it stopped.`
        : `Another ${agentName} is still running this conversation. Close it, then try again.${processSentence(pid)}`,
    )
    this.hostBridged = hostBridged
  }
}

export class TerminalStopUnconfirmedError extends LaunchFailure {
  override name = 'TerminalStopUnconfirmedError'
  readonly code = 'terminal_stop_unconfirmed'

  constructor(agentName: string, cause: unknown, pid?: number) {
    super(
      `Orvane was unable to confirm that ${agentName} stopped. The process may still be running. Check the process and retry stopping it before restarting this conversation.${processSentence(pid)}`,
      { cause },
    )
  }
}

export class WorktreePathMissingError extends LaunchFailure {
  override name = 'WorktreePathMissingError'
  readonly code = 'worktree_missing'
  override readonly data

  constructor(worktreePath: string, worktreeId: string, repoId: string) {
    super(`The session's worktree no longer exists on disk: ${worktreePath}`)
    this.data = { worktreePath, worktreeId, repoId }
  }
}

/** A terminal conversation whose history is gone. */
export class TerminalHistoryMissingError extends LaunchFailure {
  override name = 'TerminalHistoryMissingError'
  readonly code = 'resume_not_found'
}

/** The agent's program cannot take up saved conversations in a terminal. */
export class TerminalResumeUnavailableError extends LaunchFailure {
  override name = 'TerminalResumeUnavailableError'
  readonly code = 'resume_unavailable'
}

const refusalCodes = {
  executable_unavailable: 'binary_missing',
  runtime_unsupported: 'incompatible_runtime',
  conversation_missing: 'resume_not_found',
  launch_refused: 'spawn_failed',
} as const satisfies Record<string, LaunchErrorCode>

/** A launch that Orvane or an adapter refuses. The message is a whole sentence for the user. */
export class AdapterLaunchError extends LaunchFailure {
  override name = 'AdapterLaunchError'
  readonly reason: keyof typeof refusalCodes
  readonly code

  constructor(message: string, reason: keyof typeof refusalCodes) {
    super(message)
    this.reason = reason
    this.code = refusalCodes[reason]
  }
}

/** The program's version cannot continue this conversation. */
export class LaunchRuntimeUnsupportedError extends AdapterLaunchError {
  override name = 'LaunchRuntimeUnsupportedError'

  constructor(message: string) {
    super(message, 'runtime_unsupported')
  }
}

/** The conversation to resume cannot be found, or not be continued. */
export class LaunchConversationMissingError extends AdapterLaunchError {
  override name = 'LaunchConversationMissingError'

  constructor(message: string) {
    super(message, 'conversation_missing')
  }
}
