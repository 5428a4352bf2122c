import { resolve } from 'node:path'

export interface FolderTrustQuestion {
  /** The folder of attachments. Only Orvane writes there, so nobody is asked about it. */
  attachmentsDir: string
  dirs: readonly string[]
  /** The folders that Orvane itself has set up or that the user trusts in it. */
  orvaneMarked: readonly string[]
  /** Whether the agent itself trusts the folder. */
  isTrusted: (dir: string) => boolean
  /** Whether a trusted folder above it already covers this one. */
  isCovered: (dir: string) => boolean
}

/** Which folders of a launch the agent can be told to trust, which need no telling, and which it will ask about. */
export function classifyFoldersForPreTrust({
  attachmentsDir,
  dirs,
  orvaneMarked,
  isTrusted,
  isCovered,
}: FolderTrustQuestion): Record<'preTrust' | 'covered' | 'asked', string[]> {
  const classes = { preTrust: [] as string[], covered: [] as string[], asked: [] as string[] }
  for (const dir of dirs) {
    if (resolve(dir) === resolve(attachmentsDir)) continue
    if (mayPreTrust(dir, orvaneMarked, isTrusted)) classes.preTrust.push(dir)
    else classes[isCovered(dir) ? 'covered' : 'asked'].push(dir)
  }
  return classes
}

/**
 * Whether the agent can be told to trust a folder. Orvane passes on only trust that was given to itself or to the
 * agent.
 */
export function mayPreTrust(
  dir: string,
  orvaneMarked: readonly string[],
  isTrusted: (dir: string) => boolean,
): boolean {
  return orvaneMarked.some((marked) => resolve(marked) === resolve(dir)) || isTrusted(dir)
}
