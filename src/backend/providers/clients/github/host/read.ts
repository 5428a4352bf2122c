/**
 * What GitHub can be asked, and what its answers mean. Each read of this folder is a request and its pure reader, side by
 * side; it sends nothing and doesn't know who asks. The two clients above choose reads, send them and shape what was found.
 */
import type { GraphQLErrorEntry } from '#backend/providers/clients/core/errors.ts'

/** What this installation, at its version and with this token, answers. */
export interface GitHubAbilities {
  readonly isCloud: boolean
  /** Of an Enterprise Server that tells it. */
  readonly version?: readonly number[]
  /** Whether the schema has the field and the token may read it: `PullRequest.mergeQueueEntry`. */
  has(field: string): boolean
}

export interface GitHubRead<Value> {
  write(abilities: GitHubAbilities): { document: string; variables: Record<string, unknown> }
  read(answer: { data?: unknown; errors?: readonly GraphQLErrorEntry[] }): Found<Value>
}

/** Only the host's own "not found" for this very item proves its absence. */
export type Found<Value> =
  | { is: 'found'; value: Value; /** Details that the token may not read. */ withheld?: readonly GraphQLErrorEntry[] }
  | { is: 'absent' }
  | { is: 'unread'; because: readonly GraphQLErrorEntry[] }
