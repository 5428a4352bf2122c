/**
 * Reads entries of the form `HOST TYPE KEY`, separated by commas or line breaks. Answers each host's keys as `TYPE
 * KEY`.
 */
export function parseRelayHostKeys(text: string): ReadonlyMap<string, readonly string[]> {
  const keys = new Map<string, string[]>()
  for (const entry of text.split(/[,\n]/)) {
    const [, host, type, key] = /^\s*(\w[\w.-]*)\s+([\w@.-]+)\s+([A-Za-z\d+/]+=*)(\s|$)/.exec(entry) ?? []
    if (host) keys.getOrInsert(host.toLowerCase(), []).push(`${type} ${key}`)
  }
  return keys
}
