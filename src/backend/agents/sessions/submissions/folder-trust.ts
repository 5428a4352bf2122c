import { resolve } from 'node:path'

export interface FolderTrustQuestion {
  /** Only Orvane writes there, so nobody is asked about it. */
  attachmentsDir: string
  dirs: readonly string[]
  /** The folders that Orvane itself has set up or that the user trusts in it. */
  orvaneMarked: readonly string[]
  /** The agent's own answer. */
  isTrusted: (dir: string) => boolean
  /** A trusted folder above it already speaks for it. */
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

/** Trust is never invented: Orvane passes on what was given to itself or to the agent. */
export function mayPreTrust(
  dir: string,
  orvaneMarked: readonly string[],
  isTrusted: (dir: string) => boolean,
): boolean {
  return orvaneMarked.some((marked) => resolve(marked) === resolve(dir)) || isTrusted(dir)
}
