/** The repositories and folders that a newcomer is offered to add. */

export type LocationKind = 'repo' | 'folder'

export interface OnboardingCandidate {
  path: string
  name: string
  kind: LocationKind
  /** Nothing is trusted before the person says so. */
  trusted: boolean
  /** Ticked before the person chooses. */
  preselected: boolean
  /** Milliseconds. */
  lastActiveAt: number | null
}

export interface RepositoriesFolderGuess {
  path: string
  source: 'setting' | 'vscode' | 'commonParent' | 'conventional' | 'default'
}

export interface OnboardingCandidates {
  /** The person had repositories or folders here before. */
  existingUser: boolean
  /** The newest first. */
  candidates: readonly OnboardingCandidate[]
  hidden: { total: number; excluded: number; removed: number; missing: number }
  folder: RepositoriesFolderGuess
}

export interface OnboardingPick {
  path: string
  kind?: LocationKind
}

export interface CompleteOnboardingInput {
  /** The picks in the order in which they were ticked. */
  add: readonly OnboardingPick[]
  /** The folder whose listing the picks came from. */
  folder?: string
  /** Makes that folder the default one for repositories. */
  saveFolder?: boolean
}

export interface OnboardingAddResult {
  addedRepoIds: readonly string[]
  addedFolderIds: readonly string[]
  skipped: readonly { path: string; reason: 'alreadyAdded' | 'failed' | 'missing' }[]
}

export interface ImportOnboardingResult {
  added: number
  addedRepoIds: readonly string[]
}

/** The start of the keys of the settings that remember a tracker project's repositories. */
export const trackerProjectPrefix = 'trackerProject.repos.'

/** The repositories that were chosen for the items of one tracker project. */
export interface KeyedRepoMerge {
  /** The key of the setting that remembers them. */
  key: string
  repoIds: readonly string[]
}
