import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { GitLibrary } from '../library/git-library.ts'

type Method = 'onCurrentBranchAccessed' | 'onCurrentBranchModified' | 'onCurrentBranchAgentActivity'

/** Notes on a checkout's current branch that somebody looked at it, changed it, or had an agent work on it. */
export function createBranchActivity({ lib, log }: { lib: GitLibrary; log: ScopedLogger }) {
  async function record(method: Method, checkoutPath: string) {
    try {
      if (lib.isPathTrusted(checkoutPath)) await lib.forRepo(checkoutPath).branches[method]()
    } catch (err) {
      log.debug('branch activity not recorded', { method, checkoutPath, err })
    }
  }

  return {
    accessed: (checkoutPath: string) => void record('onCurrentBranchAccessed', checkoutPath),
    modified: (checkoutPath: string) => void record('onCurrentBranchModified', checkoutPath),
    agentActivity: (checkoutPath: string) => void record('onCurrentBranchAgentActivity', checkoutPath),
  }
}
