/*
 * Turns the answers of the account service into the user and whoami records that the rest of the
 * backend works with. Both methods take the token from `holders` first and answer null without
 * one, before any request goes out. `whoami` then asks for the account, the organisations and the
 * roles at once, and joins roles to organisations by id. A failure of the first two rejects the
 * whole call, while missing roles only leave gaps.
 */
import { z } from 'zod'
import type { AccountUser, Organisation, Whoami } from '#common/account/account.ts'
import { textOf } from '#common/json/read.ts'
import { parseOrgAgentPolicy } from '#common/records/org-agent-policy.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AccountHttp } from './account-http.ts'
import type { AccessToken, CredentialSource } from './credential.ts'

/** Asks the account service about the signed-in person. Each answer is null without a token. */
export interface AccountBackend {
  getUser(): Promise<AccountUser | null>
  whoami(): Promise<Whoami | null>
}

const organisationList = z.array(
  z.object({
    id: z.string(),
    name: z.string(),
    isDefault: z.boolean().optional(),
    agentPolicy: z.unknown().optional(),
  }),
)
const roleList = z.array(z.object({ organizationId: z.string(), role: z.string() }))

export function createAccountBackend({
  holders,
  http,
  logger: parent,
}: {
  holders: CredentialSource
  http: AccountHttp
  logger: ScopedLogger
}): AccountBackend {
  const logger = parent.child('account')

  // Catches failed requests and answers of the wrong form alike, so it doesn't reject the
  // `Promise.all` in `whoami`. With the empty map, `roles.get(id)` gives undefined for each
  // organisation.
  async function readRoles(token: AccessToken): Promise<Map<string, string>> {
    try {
      const roles = roleList.parse(await http.fetchJson('roles', {}, token))
      return new Map(roles.map(({ organizationId, role }) => [organizationId, role]))
    } catch (err) {
      logger.warn('whoami: roles unavailable', { err })
      return new Map()
    }
  }

  return {
    async getUser() {
      const token = holders.getAccessToken()
      if (!token) return null
      const info = await http.fetchAccountInfo(token)
      logger.debug('getUser: done', { hasUser: true })
      // An account answer of null still yields a user, one whose members are null. Only a missing
      // token makes the user itself null.
      const read = (member: keyof AccountUser) => textOf(info?.[member]) ?? null
      return {
        name: read('name'),
        username: read('username'),
        email: read('email'),
        avatarUrl: read('avatarUrl'),
        status: read('status'),
      }
    },

    async whoami() {
      const token = holders.getAccessToken()
      if (!token) return null
      const [info, listed, roles] = await Promise.all([
        http.fetchAccountInfo(token),
        http.fetchJson('user/organizations', {}, token).then((answer) => organisationList.parse(answer)),
        readRoles(token),
      ])
      const describe = ({ id, name, agentPolicy }: (typeof listed)[number]): Organisation => ({
        id,
        name,
        role: roles.get(id),
        agentPolicy: parseOrgAgentPolicy(agentPolicy) ?? undefined,
      })
      // The first organisation marked as default wins, else the first listed. From A, C (default)
      // and B, C becomes `organization`, and A and B follow sorted by name. An empty list gives
      // null and an empty array.
      const active = listed.find(({ isDefault }) => isDefault) ?? listed[0]
      return {
        user: { id: textOf(info?.id) ?? '', name: textOf(info?.username) ?? '', email: textOf(info?.email) ?? '' },
        organization: active ? describe(active) : null,
        otherOrganizations: listed
          .filter((organisation) => organisation !== active)
          .map(describe)
          .toSorted((one, other) => one.name.localeCompare(other.name)),
      }
    },
  }
}
