/*
 * Normalizes the configured remotes and, when both the provider's remote kind and a host are
 * known, puts an entry for that host in front. The entry takes its protocol from the first
 * configured remote of the same kind that matches the host.
 */
import {
  loadCustomRemoteProviders,
  type RemoteProviderConfig,
} from '#backend/git/providers/remotes/provider-matchers.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { normalizeRemoteProviderKind, remoteKindsByIntegration } from '#common/providers/remote-kinds.ts'
import type { ReadContext } from './read-context.ts'

/** The configured kinds of remotes. The first one assigns `host` to the provider. */
export function remoteConfigsForProvider(
  context: Pick<ReadContext, 'getRemoteConfigs'>,
  options: { providerId?: IntegrationId; host?: string },
  host = options.host,
): RemoteProviderConfig[] {
  const configs = context
    .getRemoteConfigs()
    .flatMap(({ type: spelling, domain, regex, protocol }): RemoteProviderConfig[] => {
      const type = normalizeRemoteProviderKind(spelling)
      // Drops an entry of unknown kind or with neither domain nor regex. When both are set, the
      // domain wins.
      return type && (domain || regex) ? [{ type, protocol, ...(domain ? { domain } : { regex }) }] : []
    })
  const type = options.providerId && remoteKindsByIntegration[options.providerId]
  if (!type || !host) return configs
  // A string matcher is compared with the lower-cased host, a pattern is tested on the host as
  // given.
  const described = loadCustomRemoteProviders(configs).find(
    (config) =>
      config.type === type &&
      (typeof config.matcher === 'string' ? config.matcher === host.toLowerCase() : config.matcher.test(host)),
  )
  return [{ type, domain: host, protocol: described?.protocol }, ...configs]
}
