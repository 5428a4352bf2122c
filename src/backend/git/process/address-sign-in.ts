export interface AddressSignIn {
  /** The address without it. */
  address: string
  username: string
  password: string
}

/** A token may stand in the place of a name; a name alone is no secret. */
const tokenName = /^(?:gh\w_|github_pat_|glpat-)/

/**
 * The sign-in that an HTTP address brings along. Git hands such an address to its helpers as an argument, where every user of
 * the machine can read it.
 */
export function findSignIn(given: string): AddressSignIn | undefined {
  const url = URL.parse(given)
  if (!url || !/^https?:$/.test(url.protocol) || !(url.password || tokenName.test(url.username))) return undefined
  try {
    const [username, password] = [url.username, url.password].map(decodeURIComponent) as [string, string]
    return { address: given.replace(/^(https?:\/\/)[^/]*@/i, '$1'), username, password }
  } catch {
    // Half a percent sign is for git to complain about.
    return undefined
  }
}
