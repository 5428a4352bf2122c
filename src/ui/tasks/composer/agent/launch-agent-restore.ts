import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { StartingAgent } from '#ui/session/workspace/launch/starting-agent.ts'
import { noLaunchOverrides, type SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'

/** An agent as a launch names it. */
export interface LaunchChoice {
  adapterId: string
  accountId?: string | null | undefined
  overrides?: LaunchOverrides | undefined
}

export function launchChoiceOverrides({ adapterId, accountId, overrides = {} }: LaunchChoice): SessionLaunchOverrides {
  const { modelId, modeId, configOverrides, launchConfigOverrides, mcpServers } = overrides
  return {
    ...noLaunchOverrides,
    adapterIdOverride: adapterId,
    accountId: accountId ?? null,
    modelId: modelId ?? null,
    modeId: modeId ?? null,
    configOverrides: { ...configOverrides },
    launchConfigOverrides: { ...launchConfigOverrides },
    ...(mcpServers && { mcpServers: { ...mcpServers } }),
  }
}

/** A read, as far as it matters here. */
export type ReadState = 'pending' | 'error' | 'success'

export interface LaunchAgentRestoreInputs {
  settings: ReadState
  startingAgent: StartingAgent
  /** The draft names an agent already. */
  hasDraftAgent: boolean
  sessions?: ReadState | undefined
  /** The agent that created the task; absent for a task that is still to be created. */
  creator?: ReadState | undefined
  agents: ReadState
  agentCount: number
}

/** Whether a composer may begin with the agent that it remembers, or has to wait for what it needs to know. */
export function launchAgentRestoreDecision(inputs: LaunchAgentRestoreInputs): 'skip' | 'wait' | 'apply' {
  const { settings, hasDraftAgent, sessions, creator, agents, agentCount } = inputs
  if (settings !== 'success') return settings === 'error' ? 'skip' : 'wait'
  const isLastUsed = inputs.startingAgent === 'last-used'
  if (!isLastUsed && !hasDraftAgent) {
    if (!sessions || sessions === 'error') return 'skip'
    if (sessions === 'pending') return 'wait'
    if (!creator) return 'skip'
  }
  const counted = hasDraftAgent ? undefined : creator
  const needed = [agents, ...(isLastUsed && !hasDraftAgent ? [sessions] : [])]
  if (needed.includes('error') || (counted === 'error' && !isLastUsed)) return 'skip'
  if ([...needed, counted].includes('pending')) return 'wait'
  return agentCount === 0 ? 'skip' : 'apply'
}

export type TrackedSelection = SessionLaunchOverrides & { chosen?: boolean }

interface PendingRestore {
  adapterId: string | null
  accountId: string | null
  raw: SessionLaunchOverrides
}

const toPending = (raw: SessionLaunchOverrides, before?: PendingRestore): PendingRestore => ({
  adapterId: raw.adapterIdOverride ?? before?.adapterId ?? null,
  accountId: raw.accountId,
  raw,
})

/** Keeps what a person picks from being overwritten by a remembered agent that is found later. One per opened draft. */
export class LaunchAgentRestorer {
  #decided: boolean
  #chosen: boolean
  /** What stood in the picker before something else took its place for a while. */
  #pending: PendingRestore | undefined
  #tracked: SessionLaunchOverrides | undefined

  constructor({ decided, chosen = false }: { decided: boolean; chosen?: boolean }) {
    this.#decided = decided
    this.#chosen = chosen
  }

  track(selection: SessionLaunchOverrides): void {
    this.#tracked = selection
  }

  markUserPick(): void {
    this.markStrategyPick()
    this.#chosen = true
  }

  markStrategyPick(): void {
    this.#decided = true
    this.#pending = undefined
  }

  /** Answers what the picker is to show; nothing when it is to stay. Without a value, what stood there before comes back. */
  apply(value: SessionLaunchOverrides | undefined, force = false): SessionLaunchOverrides | undefined {
    if (!value) {
      const before = this.#pending?.raw
      this.#pending = undefined
      return before
    }
    if (!force && !this.#pending && this.#decided) return undefined
    if (!this.#pending && this.#tracked) this.#pending = toPending(this.#tracked)
    return value
  }

  /** A correction of the selection. It goes to what waits to come back, if anything does. */
  restore(selection: SessionLaunchOverrides, info?: { chosen?: boolean }): SessionLaunchOverrides | undefined {
    this.#chosen ||= info?.chosen ?? false
    if (!this.#pending) return selection
    this.#pending = toPending(selection, this.#pending)
    return undefined
  }

  userSelection(fallback: SessionLaunchOverrides): TrackedSelection {
    return { ...(this.#pending?.raw ?? this.#tracked ?? fallback), chosen: this.#chosen }
  }
}
