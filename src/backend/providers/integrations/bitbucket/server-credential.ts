import type { ProviderAccountRecord } from '#common/providers/provider-records.ts'
import { refusedUserNameOf } from '#backend/providers/clients/bitbucket/provider/server-users.ts'
import { AuthenticationError } from '#backend/providers/clients/core/errors.ts'
import type { CallOptions, TokenRecord } from '#backend/providers/clients/facade/operation-runner.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'

/**
 * Whether a token is valid although the server answered 401. It also does that for a person whom it knows, but who
 * lacks a licence or a permission.
 */
export async function confirmServerCredential(
  api: ProvidersApi,
  token: TokenRecord,
  options: CallOptions,
): Promise<ProviderAccountRecord> {
  const user = await api.getCurrentUser(token, options).catch((err: unknown) => {
    if (!AuthenticationError.is(err)) throw err
    const { original } = err
    const isKnown =
      refusedUserNameOf(original) !== 'anonymous' || /not (?:a|currently) licensed/i.test(original?.message ?? '')
    throw isKnown ? new Error('Bitbucket Data Center could not confirm the credential', { cause: err }) : err
  })
  if (!user) throw new Error('Bitbucket Data Center did not confirm the credential')
  return user
}
