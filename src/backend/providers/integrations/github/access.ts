import type { TokenWithInfo } from '#backend/providers/clients/core/token.ts'
import type { CallOptions } from '#backend/providers/clients/facade/operation-runner.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import type { GitHubApi } from '#backend/providers/clients/github/app/github-api.ts'
import type { GitHubCall } from '#backend/providers/clients/github/app/requesters.ts'

/** What one read of a GitHub integration works with: one session's two ways to its installation. */
export interface GitHubAccess {
  client: GitHubApi
  /** For the client. */
  call: GitHubCall & { integration: NonNullable<GitHubCall['integration']> }
  api: ProvidersApi
  /** For the facade, with `options`. */
  token: TokenWithInfo
  options: CallOptions
}
