import type { ToolModelSession } from '#backend/sync/ai/model-session.ts'
import type { CheckPorts } from '../checks/post-merge-checks.ts'
import type { ConflictGitPort, FileGuidance, ResolverConfig, SideRevisions } from '../conflicts/conflict.ts'
import type { ResolutionBudget } from './budget.ts'

/** What every fix of a run works with. */
export interface FixContext extends CheckPorts {
  model: ToolModelSession
  git: ConflictGitPort
  refs: SideRevisions | undefined
  fileGuidance: readonly FileGuidance[]
  config: ResolverConfig
  budget: ResolutionBudget
  /** Told once, however often it is called. */
  onBudgetExhausted: () => void
}
