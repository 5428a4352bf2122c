export interface GitUrl {
  /** `https://` or `ssh://`, with its slashes; empty for the short SSH form and for a folder. */
  scheme: string
  /** In lower case, without the user. Only a web address keeps its port. Empty for a folder. */
  domain: string
  /** Without the slashes around it, and without `.git`. */
  path: string
}

export const normalizeDomain = (domain: string): string => domain.trim().toLowerCase().replace(/\.$/, '')

export function parseGitUrl(url: string): GitUrl {
  const [, scheme = '', host = '', path = url] =
    /^([a-z][a-z\d+.-]*:\/\/)(?:[^/]*@)?([^/]*)(.*)$/is.exec(url) ??
    // One letter before the colon is a drive.
    /^()(?:[^/\\@]+@)?(\[[^\]]+\]|[^/\\:]{2,}):(.*)$/s.exec(url) ??
    []
  return {
    scheme: scheme.toLowerCase(),
    domain: normalizeDomain(/^http/i.test(scheme) ? host : host.replace(/:\d*$/, '')),
    path: (host ? path.replace(/^\/+/, '') : path).replace(/(?:\/*\.git)?\/*$/i, ''),
  }
}
