import { recordOf } from '#common/json/read.ts'
import type { GitHubRead } from '#backend/providers/clients/github/host/read.ts'
import type { ApiRequest } from './api-requests.ts'

/** Sends a read directly to GitHub's own service, without loading its client. */
export async function askGitHub<Value>(request: ApiRequest, { write, read }: GitHubRead<Value>) {
  const { document: query, variables } = write({ isCloud: true, has: () => true })
  const { json, response } = await request('/graphql', { query, variables })
  return { answer: read(recordOf(json) ?? {}), status: response.status }
}
