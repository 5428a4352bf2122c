import type { limitFallbackModes } from '#contract/settings/choices.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AccountChoice } from '#common/agents/account-switch.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'

/** How a session can go on when its account has reached a limit. */
export interface LimitContinueOption {
  /** `move`: the same conversation on another account of its agent; `new`: another session begins. */
  kind: 'move' | 'new'
  account: ListedAgentAccount
  accountId: string | null
  name: string
  adapterName: string
  /** Of moves. */
  row?: AccountChoice<ListedAgentAccount>
  /** The account keeps its own history of conversations. */
  isolated?: boolean
  strategy?: SessionStrategy
  otherAgent?: boolean
}

export type LimitMode = (typeof limitFallbackModes)[number]

export type LimitCommand =
  | { kind: 'move'; option: LimitContinueOption; stopLiveWork: boolean }
  | { kind: 'start'; option: LimitContinueOption }
  | { kind: 'wait' }
  /** Sends what the limit has cut off once more. */
  | { kind: 'retry' }
  | { kind: 'cancelWait' }
  /** Sends what was held for the reset. */
  | { kind: 'sendNow' }
  | { kind: 'limitSettings' }
  /** What becomes of the next limit. `fromHint`: the bar then tells where that can be changed. */
  | { kind: 'setMode'; mode: LimitMode; fromHint?: true }
  | { kind: 'dismissHint' }
  | { kind: 'dismiss'; keys: readonly string[] }
  | { kind: 'openSession'; sessionId: string }

export interface LimitAction {
  id: string
  label: string
  description?: string
  ariaLabel?: string
  variant: 'primary' | 'secondary' | 'ghost'
  command: LimitCommand
}

/** What the bar above the composer says and offers while a limit stops the agent. */
export interface LimitBarModel {
  step: 'ask' | 'waiting' | 'no-room' | 'failed' | 'held' | 'deferred' | 'switched'
  /** The shown state's identity: whoever dismisses the bar dismisses this. */
  key: string
  tone: 'info' | 'success' | 'warning'
  icon: 'swap' | 'clock' | 'limit'
  headline: string
  detail?: string
  busy: boolean
  primary?: LimitAction
  menu: readonly LimitAction[]
  actions: readonly LimitAction[]
  dismissKeys: readonly string[]
  /** Another session has the say. */
  starterDecides?: { sentence: string; name?: string; tip?: string; openLabel?: string; command?: LimitCommand }
}
