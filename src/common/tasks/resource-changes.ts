import type { BindingState } from './task-resources.ts'

/** `removing` holds a removal back so that it can be undone; `removed` carries it out at once. */
export type ResourceStateChange = BindingState | 'removed'

/**
 * `protected`: the task's prompt and its own folder always stay. `unsupported`: a worktree can only be removed at once.
 * `not-held`: it was restored meanwhile.
 */
export type ResourceSkipReason = 'not-found' | 'protected' | 'unsupported' | 'not-held'

/** What became of a task's resources, by their ids in its resource list. */
export interface ResourceStateOutcome {
  applied: string[]
  skipped: { id: string; reason: ResourceSkipReason }[]
}

/** An address that is to be tied to a task. What is left out is told from the address. */
export interface LinkAttachment {
  url: string
  kind?: 'issue' | 'pr' | 'url' | 'artifact'
  provider?: string | null
  /** The title of a pull request or an issue, only until its host has named it. */
  title?: string | null
}

export interface AttachedLink {
  /** False when the task held it already, as it was. */
  attached: boolean
  url: string
  kind: NonNullable<LinkAttachment['kind']>
  title: string | null
}
