import type * as Candidates from '#common/onboarding/candidates.ts'
import type * as Import from '#common/onboarding/import.ts'

/** What newcomers add to Orvane, and what anybody brings over from another agent tool. */
export interface OnboardingSignatures {
  /** `folder` is searched instead of the folder that is guessed. */
  'app.listOnboardingRepoCandidates': (options?: { folder?: string }) => Candidates.OnboardingCandidates
  'app.completeOnboardingRepos': (input: Candidates.CompleteOnboardingInput) => Candidates.OnboardingAddResult
  'app.importOnboardingRepos': () => Candidates.ImportOnboardingResult
  'app.rememberTrackerProjectRepos': (merges: readonly Candidates.KeyedRepoMerge[]) => void

  'app.listImportSources': () => Import.ImportSourceInfo[]
  'app.listImportWorkspaces': (sourceId: string) => Import.ImportWorkspace[]
  'app.countImportable': (sourceId: string) => number
  'app.startImportRun': (request: Import.ImportRequest) => Import.ImportRun
  'app.getImportRun': () => Import.ImportRun | null
  'app.stopImportRun': (runId: string) => void
  /** Answers at once, before the retry ends. */
  'app.retryImportItem': (runId: string, sourceId: string, kind: Import.ImportItemKind, key: string) => void
  'app.dismissImportRun': (runId: string) => void
}
