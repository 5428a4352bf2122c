import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'

/** A folder on the disk in which a task works. */
export interface TaskPlace {
  id: string
  kind: 'worktree' | 'folder'
  title: string
  branch: string | null
  path: string
}

const withoutTrailingSeparator = (path: string) => path.replace(/(?<=[^\\/:])[\\/]+$/, '')
export const isSamePlace = (one: string, other: string): boolean =>
  withoutTrailingSeparator(one) === withoutTrailingSeparator(other)

function placeOf(resource: TaskResourceRecord): TaskPlace | undefined {
  if (resource.kind === 'worktree' && resource.path && resource.goneAt === null) {
    const { branch, path, repo, worktreeId: id } = resource
    return { id, kind: 'worktree', title: repo.name, branch, path }
  }
  if (resource.kind === 'folder' && resource.path && resource.onDisk) {
    const { name: title, path, resourceId: id } = resource
    return { id, kind: 'folder', title, branch: null, path }
  }
  return undefined
}

/** Lists each folder once. When two resources have the same path, the first one counts. */
export function distinctTaskPlaces(resources: readonly TaskResourceRecord[]): TaskPlace[] {
  const places: TaskPlace[] = []
  for (const place of resources.map(placeOf)) {
    if (place && !places.some(({ path }) => isSamePlace(path, place.path))) places.push(place)
  }
  return places
}
