/** Connects the verified writes with the token and installation of one call. */
import type { IssueWriteInput } from '#common/providers/issue-writes.ts'
import type {
  PullRequestWriteIdentity,
  PullRequestWriteInput,
  WriteRepository,
} from '#common/providers/pull-request-writes.ts'
import type { Selection } from '../model/selections.ts'
import * as issueWrites from '../writes/issue-writes.ts'
import { enqueuePullRequestForWrite } from '../writes/merge-queue.ts'
import * as pullRequestWrites from '../writes/pull-request-writes.ts'
import type { GitHubRequests } from './requesters.ts'

/** The connection that a write goes through. */
export interface WriteConnection {
  /**
   * Handed on unchanged to the write functions; nothing here calls it.
   */
  isSessionCurrent: () => Promise<boolean>
  /** Called when the host answered 401. */
  onUnauthorized: () => void
}

/**
 * Both ways of sending end in `writeGraphql`, so a 401 at any step of a write reaches
 * `onUnauthorized`, and the write still gets the original error.
 */
function createWriteContext(
  github: GitHubRequests,
  { isSessionCurrent, onUnauthorized }: WriteConnection,
): pullRequestWrites.PullRequestWriteContext {
  return {
    // A query is either finished text or a function of the host's abilities. The function runs
    // inside the callback because the abilities are only handed over there.
    graphql: <Data>(query: string | Selection, variables: Record<string, unknown>) =>
      github.writeGraphql<Data>(
        (abilities) => ({ document: typeof query === 'string' ? query : query(abilities), variables }),
        onUnauthorized,
      ),
    isSessionCurrent,
    // The mutation arrives complete, so the abilities are ignored. Passing the sender in lets the
    // merge queue code work without knowing the connection.
    enqueue: (id, expectedHeadOid) =>
      enqueuePullRequestForWrite(id, expectedHeadOid, (mutation) =>
        github.writeGraphql(() => mutation, onUnauthorized),
      ),
  }
}

/**
 * The operations that take a connection build a fresh context for each call, so no token or
 * callback of one call can be used by another.
 */
export const writeOperations = {
  writePullRequest: (github: GitHubRequests, input: PullRequestWriteInput, connection: WriteConnection) =>
    pullRequestWrites.writePullRequest(input, createWriteContext(github, connection)),

  resolvePullRequestWriteTarget: (
    github: GitHubRequests,
    identity: PullRequestWriteIdentity,
    connection: WriteConnection,
  ) => pullRequestWrites.resolvePullRequestWriteTarget(identity, createWriteContext(github, connection)),

  getPullRequestCreateCapability: (github: GitHubRequests, repository: WriteRepository, connection: WriteConnection) =>
    pullRequestWrites.getPullRequestCreateCapability(repository, createWriteContext(github, connection)),

  mutateIssue: (github: GitHubRequests, input: IssueWriteInput, connection: WriteConnection) =>
    issueWrites.mutateIssue(input, createWriteContext(github, connection)),

  /** The login of the token's user, read now. */
  async getIssueWriteViewer(github: GitHubRequests, onUnauthorized: () => void): Promise<string | undefined> {
    // Only reads, yet goes through `writeGraphql`, so that a 401 is reported in the same way as
    // for the writes.
    const query = { document: 'query IssueWriteViewer { viewer { login } }', variables: {} }
    return (await github.writeGraphql<{ viewer?: { login?: string } }>(() => query, onUnauthorized)).viewer?.login
  },
}
