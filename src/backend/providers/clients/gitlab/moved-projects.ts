import { recordOf } from '#common/json/read.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { classifyProviderFailure } from '#backend/providers/clients/core/classify-failure.ts'
import type { GraphQLAnswer } from '#backend/providers/clients/core/graphql.ts'
import type { ProviderResponse } from '#backend/providers/clients/core/response.ts'

type Variables = Record<string, unknown>

/**
 * Sends a query that names its project by `$fullPath`. When a project or its group was moved, remotes and links still
 * have the old path. GitLab's REST API knows that, but its GraphQL API only the present one, which is then looked up.
 */
export async function queryProject<Answer extends GraphQLAnswer<unknown>>(
  send: (variables: Variables | undefined) => Promise<Answer>,
  readProject: (address: string) => Promise<ProviderResponse<{ path: string; namespace: { full_path: string } }>>,
  variables: Variables | undefined,
): Promise<Answer> {
  const answer = await send(variables)
  const fullPath = variables?.fullPath
  if (typeof fullPath !== 'string' || answer.errors?.length || recordOf(answer.data)?.project !== null) return answer
  const project = await readProject(path`/projects/${fullPath}`).catch((error: unknown) => {
    if (['not-found', 'authentication'].includes(classifyProviderFailure(error))) return undefined
    throw error
  })
  if (!project) return answer
  const { namespace, path: name } = project.body
  return send({ ...variables, fullPath: `${namespace.full_path}/${name}` })
}
