/*
 * Asks for pull requests with the optional fields that the installation and the token are believed
 * to support, and learns from the errors which ones to leave out. The first answer decides whether
 * a second, reduced query follows. Refusals are kept in the memory of the instance and shape later
 * queries with the same address and token.
 */
import type { GraphQLErrorEntry } from '#backend/providers/clients/core/errors.ts'
import { tokenFingerprint } from '#backend/providers/clients/core/token.ts'
import { isGitHubCloud } from './github-service.ts'
import type { PullRequestFeatures } from './selections.ts'

type Feature = keyof PullRequestFeatures

/** The fields of `PullRequest` that each feature asks for, and the types that come with it. */
const featureTable: Record<Feature, { fields: string[]; types: string[] }> = {
  supportsDrafts: { fields: ['isDraft'], types: [] },
  supportsStack: { fields: ['stack', 'stackEntry'], types: ['PullRequestStack', 'PullRequestStackEntry'] },
}
const features = Object.keys(featureTable) as Feature[]

/**
 * An error on a type that comes with the feature is enough; on `PullRequest` the field has to
 * match too. `PullRequest` with `isDraft` thus means `supportsDrafts`.
 */
function saysUnknown({ extensions }: GraphQLErrorEntry, feature: Feature): boolean {
  const { fields, types } = featureTable[feature]
  const typeName = String(extensions?.typeName)
  return types.includes(typeName) || (typeName === 'PullRequest' && fields.includes(String(extensions?.fieldName)))
}

const isStackScopeError = ({ type, message }: GraphQLErrorEntry) =>
  type === 'INSUFFICIENT_SCOPES' && /'stack(Entry)?'/.test(message)

/** Remembers which pull-request fields an installation or a token can't answer, and asks without them. */
export class FeatureFallback {
  /** By base address and token, so that a new token starts clean. */
  readonly #refused = new Map<string, Set<Feature>>()

  /** Sends at most twice. */
  async requestPullRequestQuery<Answer extends { errors?: readonly GraphQLErrorEntry[] }>(
    { baseUrl, token = '' }: { baseUrl: string | undefined; token: string | undefined },
    send: (features: PullRequestFeatures) => Promise<Answer>,
  ): Promise<Answer> {
    // This is the very set that the map holds, so a refusal added below reaches the next call.
    const refused = this.#refused.getOrInsert(`${baseUrl ?? ''} ${tokenFingerprint(token)}`, new Set())
    const enabled = {
      supportsDrafts: !refused.has('supportsDrafts'),
      supportsStack: isGitHubCloud(baseUrl) && !refused.has('supportsStack'),
    }
    // Gets a copy, because `enabled` is changed before the second query.
    const first = await send({ ...enabled })
    const errors = first.errors ?? []
    const unknown = features.filter((feature) => enabled[feature] && errors.some((e) => saysUnknown(e, feature)))
    const lacksStackScope = enabled.supportsStack && errors.some(isStackScopeError)
    if (unknown.length === 0 && !lacksStackScope) return first

    for (const feature of unknown) {
      refused.add(feature)
      enabled[feature] = false
    }
    if (lacksStackScope) enabled.supportsStack = false
    const second = await send(enabled)
    // A missing scope is remembered only once the query without the stack fields comes back free
    // of that error. Unknown fields were recorded above, before the second query.
    if (lacksStackScope && !second.errors?.some(isStackScopeError)) refused.add('supportsStack')
    return second
  }
}
