export interface AzureDevOpsPath {
  /** Absent on a legacy host, whose first label is the organization. */
  collection?: string
  project: string
  repository: string
  repositoryPath: string
  /** What a server is installed under. */
  virtualDirectory?: string
}

export const isLegacyAzureHost = (domain: string): boolean => /\.visualstudio\.com$/i.test(domain)

/** Reads `[virtual directory/]collection/[project/]_git/repository`. `collectionForm` allows no virtual directory. */
export function parseAzureDevOpsPath(
  path: string,
  legacyHost = false,
  collectionForm = false,
): AzureDevOpsPath | undefined {
  const prefix = path.split('/').map(decodeSegment)
  if (prefix.some((segment) => /^\.{0,2}$|[/\\]/.test(segment))) return undefined
  const [marker, repository] = prefix.splice(-2)
  if (marker?.toLowerCase() !== '_git' || !repository) return undefined
  const inProject = (project = repository) => ({ project, repository, repositoryPath: `${project}/_git/${repository}` })

  if (legacyHost) {
    if (prefix[0]?.toLowerCase() === 'defaultcollection') prefix.shift()
    return prefix.length > 1 ? undefined : inProject(prefix[0])
  }
  if (prefix.length === 0 || (collectionForm && prefix.length > 2)) return undefined
  const [collection, project] = prefix.splice(-2)
  return { collection, ...inProject(project), ...(prefix.length > 0 && { virtualDirectory: prefix.join('/') }) }
}

/** A segment that can't be decoded counts as empty. */
function decodeSegment(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    return ''
  }
}
