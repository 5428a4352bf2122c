import type { MovedWorktree } from '#common/git/worktrees.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

/** For whatever the page holds by a worktree's id or path. */
export const movedWorktrees = new ListenerSet<MovedWorktree>()

/** A resource's id ends with that of its worktree. */
export const resourceIdAfterMove = ({ former, now }: MovedWorktree, resourceId: string): string =>
  resourceId.endsWith(former.id) ? resourceId.slice(0, -former.id.length) + now.id : resourceId
