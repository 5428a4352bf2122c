/*
 * Builds the Bitbucket Cloud API object by merging two groups of operations, directory reads and
 * pull request operations, that share one connect function. Token renewal is defined here because
 * it goes to the site's address with client credentials and a form body, so it calls
 * config.request directly and never passes through the connection, which would send JSON to the
 * API's address.
 */
import type { ProviderPage } from '#common/providers/provider-records.ts'
import type { ProviderApiConfig, ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import { bitbucketSiteUrl } from '../model/cloud-records.ts'
import { bitbucketDirectoryReads } from './cloud-directory.ts'
import { bitbucketPullRequestOperations } from './cloud-pull-requests.ts'
import { connectTo } from './connection.ts'

/** Bitbucket Cloud's REST API, answering the records that all hosts share. */
export function createBitbucketProviderApi(config: ProviderApiConfig) {
  const connect = connectTo('bitbucket', config)

  return {
    ...bitbucketDirectoryReads(connect),
    ...bitbucketPullRequestOperations(connect),

    /** Renews an OAuth token. The caller must store the answer. */
    async refreshToken(
      input: { base64ClientIDColonClientSecret: string; refreshToken: string },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<unknown>> {
      // URLSearchParams escapes the refresh token, so a + or & in it doesn't break the form.
      const { body } = await config.request({
        url: `${bitbucketSiteUrl}/site/oauth2/access_token`,
        method: 'POST',
        headers: {
          'Content-Type': 'application/x-www-form-urlencoded',
          Authorization: `Basic ${input.base64ClientIDColonClientSecret}`,
        },
        body: String(new URLSearchParams({ grant_type: 'refresh_token', refresh_token: input.refreshToken })),
        signal: options?.signal,
      })
      return { data: body }
    },
  }
}
