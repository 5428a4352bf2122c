/**
 * All that one page wants watched. It replaces what the page's lease named before, and ends unless it is sent again.
 */
export interface DeclaredInterest {
  leaseId: string
  /** Checkouts whose files and state the page shows. */
  worktreePaths: string[]
  /** Checkouts that it only lists: where they are watched anyway, their changes are told under these paths too. */
  listedPaths?: string[]
}

/** How long an interest, and a report that somebody attends, hold. Pages repeat them well before. */
export const presenceLeaseMs = 3 * 60_000
