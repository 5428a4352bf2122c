import type { SessionStrategy } from '#common/session/state.ts'
import type { LaunchTaskInput } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { PasteRecord } from '#ui/work/composer/paste-record.ts'
import type { PendingClone, StagedFolder } from '#ui/work/composer/staged-resources.ts'

/** A new task as its composer hands it over. It also travels from the launcher window to a main window. */
export interface ComposerLaunchRequest {
  /** Chosen by the page, so that a launch whose answer was lost can be looked for. */
  taskId: string
  /** Everything but the places, which are worked out on the way. */
  launch: Omit<LaunchTaskInput, 'taskId' | 'repos'>
  repos: readonly RepoConfig[]
  pendingClones: readonly PendingClone[]
  /** Pasted links that are still to be read. A chip that one of them owns is named by its position in `repos`. */
  pasteRecords?: readonly PasteRecord[]
  folders: readonly StagedFolder[]
  /** Where it differs from what `launch` asks for. */
  effectiveStrategy?: SessionStrategy
  agentPick?: AgentPick
}

/** The agent that the person chose, to be offered first the next time. */
export interface AgentPick {
  adapterId: string
  accountId: string | null
}
