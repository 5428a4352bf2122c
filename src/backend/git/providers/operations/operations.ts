import type { SubProviderContext } from '../context.ts'
import { createHistoryOperations } from './history.ts'
import { createNetworkOperations } from './network.ts'
import type { OperationsGitSubProvider } from './types.ts'
import { createWorkingTreeOperations } from './working-tree.ts'

/** Every write is announced, a failed one too. Git's failures become reason-coded errors; any other passes as it is. */
export const createOperationsSubProvider = (context: SubProviderContext): OperationsGitSubProvider => ({
  ...createWorkingTreeOperations(context),
  ...createHistoryOperations(context),
  ...createNetworkOperations(context),
})
