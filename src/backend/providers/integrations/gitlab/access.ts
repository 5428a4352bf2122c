import type { TokenWithInfo } from '#backend/providers/clients/core/token.ts'
import type { CallOptions } from '#backend/providers/clients/facade/operation-runner.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import type { GitLabApi } from '#backend/providers/clients/gitlab/app/gitlab-api.ts'
import type { GitLabCall } from '#backend/providers/clients/gitlab/app/requests.ts'
import type { ProviderReference } from '#common/providers/models/item-parts.ts'
import type { ProviderAccountRecord } from '#common/providers/provider-records.ts'

/** What one read of a GitLab integration needs: a session and the two clients for its installation. */
export interface GitLabAccess {
  provider: ProviderReference
  client: GitLabApi
  /** The call for the app-level client. */
  call: GitLabCall
  api: ProvidersApi
  /** The token for the facade; `options` belong to it. */
  token: TokenWithInfo
  options: CallOptions
  /** The current user, who is read once for each session. */
  getCurrentUser: () => Promise<ProviderAccountRecord | undefined>
}
