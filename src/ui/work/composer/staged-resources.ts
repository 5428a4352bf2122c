import type { SessionStrategy } from '#common/session/state.ts'
import type { LaunchLink, StagedFile } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { DraftAttachment, DraftSource } from '#ui/foundation/drafts/composer-draft.ts'
import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import type { BranchChoice } from '#ui/foundation/links/launch-strategy.ts'
import type { SessionLaunchOverrides } from '../agents/launch-choice.ts'
import type { Paste, PasteRecord } from './paste-record.ts'

export type RepoStrategyValue = BranchChoice

export interface StagedRepo {
  /** The id stays the same when the branch is changed. */
  id: string
  config: RepoConfig
  /** Set when Orvane suggested the repository for a tracker's item. */
  trackerSuggestion?: { source: string }
}

export interface PendingClone {
  cloneUrl: string
  name: string
  config: RepoStrategyValue
  parentPath?: string
  folderName?: string
  customName?: string
  description?: string
}

export interface StagedFolder {
  resourceId: string
  path: string
  name: string
}

export interface StagedUpload extends StagedFile {
  stagedPath: string
}

export interface AutoSeed {
  repoIds: readonly string[]
}

/** What a new task will start with, beside its prompt. Each change makes a new record and keeps the lists it left alone. */
export interface StagedResources {
  repos: readonly StagedRepo[]
  pendingClones: readonly PendingClone[]
  pasteRecords: readonly PasteRecord[]
  pastedLinks: readonly { paste: Paste; recordId?: string }[]
  links: readonly LaunchLink[]
  /** The session that the task goes on from. */
  sourceSession?: DraftSource
  folders: readonly StagedFolder[]
  files: readonly { resourceId: string; name: string; path: string }[]
  stagedUploads: readonly StagedUpload[]
  /** The ids of the repositories that the composer began with. */
  repoBaseline: readonly string[]
  repoPicked: boolean
  /** The person has changed the repositories, so the composer no longer adds any by itself. */
  autoSeedLocked: boolean
  /** The repositories that the composer has added by itself. */
  appliedAutoSeed: AutoSeed | null
  prestaged: null
  /** The addresses of links that came with the seed and that the person has removed. */
  disownedSeedUrls: ReadonlySet<string>
}

/** What a composer starts from: a link, an item of the dashboard, a session to continue or a stored draft. */
export interface NewTaskSeed extends Omit<LauncherSeed, 'pendingClones'> {
  attachments?: readonly DraftAttachment[]
  pendingClones?: readonly PendingClone[]
  pasteRecords?: readonly PasteRecord[]
  sourceSession?: DraftSource
  folders?: readonly StagedFolder[]
  files?: StagedResources['files']
  stagedUploads?: readonly StagedUpload[]
  agent?: SessionLaunchOverrides | undefined
  agentChosen?: true | undefined
  strategy?: SessionStrategy | undefined
  draftRestored?: true
  appliedAutoSeed?: AutoSeed
  edits?: { repoBaseline: readonly string[]; repoPicked: boolean; trackerSuggestion?: { source: string } }
}
