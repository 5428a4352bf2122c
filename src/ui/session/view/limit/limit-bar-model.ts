import type { limitFallbackModes } from '#contract/settings/choices.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AccountChoice } from '#common/agents/account-switch.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'

/** A way to continue a session whose account has reached a limit. */
export interface LimitContinueOption {
  /** `move`: the same conversation with another account of its agent; `new`: a new session. */
  kind: 'move' | 'new'
  account: ListedAgentAccount
  accountId: string | null
  name: string
  adapterName: string
  /** Only for `move`. */
  row?: AccountChoice<ListedAgentAccount>
  /** The account stores its conversations apart from the others'. */
  isolated?: boolean
  strategy?: SessionStrategy
  otherAgent?: boolean
}

export type LimitMode = (typeof limitFallbackModes)[number]

export type LimitCommand =
  | { kind: 'move'; option: LimitContinueOption; stopLiveWork: boolean }
  | { kind: 'start'; option: LimitContinueOption }
  | { kind: 'wait' }
  /** Sends the prompt again that the limit has interrupted. */
  | { kind: 'retry' }
  | { kind: 'cancelWait' }
  /** Sends the prompts that wait for the reset. */
  | { kind: 'sendNow' }
  | { kind: 'limitSettings' }
  /** Sets what happens at the next limit. `fromHint`: the bar then shows where that can be changed. */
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

/** What the bar above the composer shows while a limit stops the agent. */
export interface LimitBarModel {
  step: 'ask' | 'waiting' | 'no-room' | 'failed' | 'held' | 'deferred' | 'switched'
  /** Identifies the shown state: dismissing the bar hides only this one. */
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
  /** Set when another session decides how this one continues. */
  starterDecides?: { sentence: string; name?: string; tip?: string; openLabel?: string; command?: LimitCommand }
}
