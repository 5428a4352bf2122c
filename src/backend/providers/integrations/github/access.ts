import type { TokenWithInfo } from '#backend/providers/clients/core/token.ts'
import type { CallOptions } from '#backend/providers/clients/facade/operation-runner.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import type { GitHubApi } from '#backend/providers/clients/github/app/github-api.ts'
import type { GitHubCall } from '#backend/providers/clients/github/app/requesters.ts'

/** What one read of a GitHub integration needs: a session and the two clients for its installation. */
export interface GitHubAccess {
  client: GitHubApi
  /** The call for the app-level client. */
  call: GitHubCall & { integration: NonNullable<GitHubCall['integration']> }
  api: ProvidersApi
  /** The token for the facade; `options` belong to it. */
  token: TokenWithInfo
  options: CallOptions
}
