import { cloudProviderOfHost } from '#common/providers/addresses/hosts.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { configEnvironment, type Environment } from '../facade/config-environment.ts'

/**
 * The credential of a connected git host: a whole HTTP header line, and the start of the addresses that may get it. `account`
 * counts the person's accounts there from 0, which is the one that reads; beyond the last, that one is answered again.
 */
export type ProviderCredentialLookup = (
  remoteUrl: string,
  account: number,
) => Promise<{ header: string; urlScope: string } | undefined>

/**
 * Only HTTPS, and without a user name: such an address brings its own sign-in. Azure DevOps and Bitbucket put one into every
 * address that they give to copy.
 */
function normalizeAddress(address: string): string | undefined {
  const url = URL.parse(address)
  if (url?.protocol !== 'https:' || url.password) return undefined
  const givesUser = ['azure', 'bitbucket'].includes(cloudProviderOfHost(url.host) ?? '')
  return url.username && !givesUser ? undefined : url.origin + url.pathname.replace(/\/+$/, '')
}

/** Whether the scope holds the address, by whole path segments, as git matches `http.<address>` keys. */
const holdsAddress = (scope: string, address: string): boolean =>
  `${address}/`.toLowerCase().startsWith(`${scope}/`.toLowerCase())

interface ProviderCredentialEnv {
  env: Record<string, string>
  /** Every remote has a header, so that git need ask nobody. */
  coversAll: boolean
}

/** Gives each remote its provider's header for one run of git; undefined when none has one. */
export async function providerCredentialEnv(
  lookup: ProviderCredentialLookup,
  remotes: readonly string[],
  log: ScopedLogger,
  { account = 0, baseEnv }: { account?: number; baseEnv?: Environment } = {},
): Promise<ProviderCredentialEnv | undefined> {
  const addresses = [...new Set(remotes.flatMap((remote) => normalizeAddress(remote) ?? []))]
  const headers = await Promise.all(
    addresses.map(async (remote) => {
      const credential = await lookup(remote, account).catch((err: unknown) =>
        log.warn('provider git credential lookup failed', { remote, err }),
      )
      const scope = credential && normalizeAddress(credential.urlScope)
      return scope && holdsAddress(scope, remote) ? credential.header : undefined
    }),
  )
  const withHeader = addresses.filter((_, at) => headers[at])
  if (withHeader.length === 0) return undefined

  const entries = addresses.flatMap((address, at): [string, string][] => {
    const key = `http.${address}.extraHeader`
    const header = headers[at]
    // The empty value clears the headers that the configuration, or an enclosing address, would send there.
    if (header)
      return [
        [key, ''],
        [key, header],
        // When the host refuses the header, git would blame the person's saved sign-in, and have it erased.
        [`credential.${address}.helper`, ''],
      ]
    return withHeader.some((scope) => holdsAddress(scope, address)) ? [[key, '']] : []
  })
  return { env: configEnvironment(entries, baseEnv), coversAll: withHeader.length === new Set(remotes).size }
}
