import { presenceLeaseMs } from '#common/git/interest.ts'
import { pageVisibility, type PageVisibility } from '../cache/page-visibility.ts'
import { logFailure } from '../diagnostics/page-log.ts'
import type { BackendClient } from './backend-client.ts'

/** What the page shows of checkouts, so that the back end watches them and says when they change. */
export interface InterestRegistry {
  /** Answers the release. */
  acquire(worktreePath: string): () => void
  isHeld(worktreePath: string): boolean
}

/** More than anybody looks at; a longer list would be refused whole. */
const maxPaths = 1000

type InterestClient = Pick<BackendClient, 'git' | 'events'>

export function createInterestRegistry(
  { git, events }: InterestClient,
  visibility: PageVisibility = pageVisibility,
): InterestRegistry {
  const leaseId = crypto.randomUUID()
  const holders = new Map<string, number>()
  let declared = ''
  let timer: ReturnType<typeof setTimeout> | undefined
  let renewal: ReturnType<typeof setInterval> | undefined

  function declare() {
    timer = undefined
    // Newest first: they are on screen.
    const worktreePaths = [...holders.keys()].reverse().slice(0, maxPaths).sort()
    const text = worktreePaths.join('\0')
    if (text === declared) return
    declared = text
    clearInterval(renewal)
    if (worktreePaths.length > 0) renewal = setInterval(declareAgain, presenceLeaseMs / 3)
    logFailure('declaring what is watched', git.declareInterest({ leaseId, worktreePaths }))
  }
  /** The lease of a page that nobody sees runs out. */
  function declareAgain() {
    if (holders.size === 0 || !visibility.isVisible()) return
    declared = ''
    declare()
  }
  /** A view that takes the place of another changes nothing. */
  const schedule = () => void (timer ??= setTimeout(declare))

  visibility.onVisible(declareAgain)
  events.onReconnect?.(declareAgain)

  return {
    isHeld: (worktreePath) => holders.has(worktreePath),
    acquire(worktreePath) {
      holders.set(worktreePath, (holders.get(worktreePath) ?? 0) + 1)
      schedule()
      let held = true
      return () => {
        if (!held) return
        held = false
        const others = holders.get(worktreePath)! - 1
        if (others > 0) holders.set(worktreePath, others)
        else holders.delete(worktreePath)
        schedule()
      }
    },
  }
}

const registries = new WeakMap<InterestClient, InterestRegistry>()

/** The page's one registry. */
export const interestRegistryOf = (client: InterestClient): InterestRegistry =>
  registries.getOrInsertComputed(client, createInterestRegistry)
