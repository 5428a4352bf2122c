import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
// The browser keeps them, also while nothing shows them.
import '#ui/changes/panel/commit/commit-messages.ts'
import { movedWorktrees } from './moved-worktrees.ts'

const followMovedWorktrees: EventSlot = () => ({ 'worktree-moved': (move) => movedWorktrees.call(move) })

export default followMovedWorktrees
