const serverRoots = [
  /^~\/(\.orvane-dev-servers\/[a-z\d-]+)$/,
  /^~\/(\.orvane-server(?:-[a-z\d-]+)?-profiles\/[a-z\d]{10})$/,
]

/** The folder below the home folder that holds the server; `remoteRoot` is one that a developer or a profile chose. */
export function remoteDirNameOf({
  remoteRoot,
  remoteDirName,
}: {
  remoteRoot?: string | undefined
  remoteDirName: string
}): string {
  if (remoteRoot === undefined) return remoteDirName
  const name = serverRoots.map((pattern) => pattern.exec(remoteRoot)?.[1]).find(Boolean)
  if (name) return name
  throw new Error(
    'Invalid SSH development remote root. Expected ~/.orvane-dev-servers/<instance-id> or ~/.orvane-server[-<channel>]-profiles/<profile-id>.',
  )
}
