import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { createRemoteProvider, type RemoteProvider } from './remote-provider.ts'

/** A git host as a person describes it, by `domain` or by `regex`. */
export interface RemoteProviderConfig {
  type: string
  name?: string
  protocol?: string
  urls?: Record<string, string>
  domain?: string
  regex?: string
}

export interface RemoteProviderMatcher extends Omit<RemoteProviderConfig, 'domain' | 'regex'> {
  custom: boolean
  /** A regular expression is also tried on the whole address, where its groups are the domain and the path. */
  matchUrl: boolean
  matcher: string | RegExp
}

export const builtInRemoteProviders: readonly RemoteProviderMatcher[] = (
  [
    ['github', 'github.com'],
    ['gitlab', 'gitlab.com'],
    ['bitbucket', 'bitbucket.org'],
    ['azure-devops', /^(?:ssh\.)?dev\.azure\.com$|\.visualstudio\.com$/],
    ['google-source', /\.googlesource\.com$/],
    ['gerrit', /(?:^|\.)gerrithub\.io$/],
    ['gitea', /^(?:gitea\.com|codeberg\.org)$/],
  ] as const
).map(([type, matcher]) => ({ type, matcher, custom: false, matchUrl: false }))

/** An entry that can't be used is logged and left out. */
export function loadCustomRemoteProviders(configs: readonly RemoteProviderConfig[]): RemoteProviderMatcher[] {
  return configs.flatMap(({ domain, regex, ...config }) => {
    const name = config.name ?? config.type
    try {
      const matcher = regex ? new RegExp(regex, 'i') : domain?.toLowerCase()
      if (matcher) return { ...config, matcher, custom: true, matchUrl: true }
      Logger.error(undefined, `Remote provider config for '${name}' has no domain or regex`)
    } catch (err) {
      Logger.error(err, `Loading remote provider config '${name}' failed`)
    }
    return []
  })
}

const warnedOf = new WeakSet<RegExp>()

/** The first matcher that fits decides. */
export function matchRemoteProvider(
  matchers: readonly RemoteProviderMatcher[],
  url: string,
  domain: string,
  path: string,
): RemoteProvider | undefined {
  const host = domain.toLowerCase()
  for (const { matcher, matchUrl, type, protocol, name, custom } of matchers) {
    const create = (domain: string, path: string) =>
      createRemoteProvider(type, { domain, path, protocol, name, custom })
    if (typeof matcher === 'string' ? matcher === host : matcher.test(host)) return create(domain, path)
    if (typeof matcher === 'string' || !matchUrl) continue
    const match = matcher.exec(url)
    if (match?.[1] && match[2]) return create(match[1].replace(/^[a-z][a-z\d+.-]*:\/\//i, ''), match[2])
    if (!match || warnedOf.has(matcher)) continue
    warnedOf.add(matcher)
    Logger.warn(
      `Remote provider config '${name ?? type}' regex matched a remote URL but didn't capture both the domain (group 1) and path (group 2); ignoring it for full URL matches`,
    )
  }
  return undefined
}
