import type {
  CommandRunRequest,
  RepoCommand,
  RepoCommandEdit,
  StartedCommandRun,
} from '#common/repositories/commands.ts'

/** The command lines that people keep with a repository. */
export interface RepoCommandSignatures {
  'app.listRepoCommands': (repoId: string) => RepoCommand[]
  /** Makes all of the edits or none, and answers the new list. */
  'app.editRepoCommands': (repoId: string, edits: RepoCommandEdit[]) => RepoCommand[]
  'app.runRepoCommand': (req: CommandRunRequest & { connectionTransport?: unknown }) => { terminalId: string }
  'app.stopRepoCommand': (runId: string) => void
  'app.listActiveCommandRuns': () => StartedCommandRun[]
}
