import { type GraphQLErrorEntry, ProviderFetchError } from '#backend/providers/clients/core/errors.ts'
import type { GraphQLAnswer } from '#backend/providers/clients/core/graphql.ts'

/** Whether an installation refuses a query because it doesn't know the field. */
export const lacksField = (
  { errors }: { errors?: readonly GraphQLErrorEntry[] },
  ...fields: readonly string[]
): boolean =>
  errors?.some(({ message }) => fields.some((field) => message.includes(`Field '${field}' doesn't exist`))) ?? false

/** A field that every read of merge requests asks for, and that GitLab knows since 15.3. */
const newerField = 'detailedMergeStatus'

/** Sends a query. An installation that refuses the newer field gets the query without it. */
export async function queryKnownFields<Answer extends GraphQLAnswer<unknown>>(
  query: string,
  send: (query: string) => Promise<Answer>,
): Promise<Answer> {
  const sendWithout = () => send(query.replaceAll(newerField, ''))
  try {
    const answer = await send(query)
    return lacksField(answer, newerField) ? await sendWithout() : answer
  } catch (error) {
    if (error instanceof ProviderFetchError && lacksField(error, newerField)) return sendWithout()
    throw error
  }
}
