import { logFailure, pageLog } from '../diagnostics/page-log.ts'
import { createUnsavedHold } from '../unsaved-work.ts'
import { createDraftsTable } from './drafts-database.ts'
import { createLatestWrite } from './latest-write.ts'

interface UnfinishedWork {
  key: string
  work: unknown
}

const table = createDraftsTable<UnfinishedWork>('unfinished')

/** A part of what `keepForNextPage` keeps. */
export interface UnfinishedPart {
  /**
   * The draft is from a page that is gone, and waits for the next one: nobody is asked about it when this page closes.
   */
  isLeft?: true
}

/** For a store of such parts, to be told of them after each change: it holds the page for what was written in this one. */
export function createPartsHold(): (parts: Iterable<UnfinishedPart>) => void {
  const hold = createUnsavedHold()
  return (parts) => hold(Iterator.from(parts).some(({ isLeft }) => !isLeft))
}

/**
 * For work that a page holds itself until it is saved, and that must outlive a crash. `read` answers what there is of it
 * now, and `takeOver` gets what a page that is gone has left. Answers what is to be called after each change.
 */
export function keepForNextPage<Work>(
  kind: string,
  read: () => Work | undefined,
  takeOver: (left: Work) => void,
): () => void {
  const { locks } = navigator as Partial<Pick<Navigator, 'locks'>>
  const key = `${kind}:${crypto.randomUUID()}`
  const lockOf = (name: string) => `orvane-unfinished:${name}`
  // Tells other pages that this one lives. Browsers have no locks for pages of an unsafe connection.
  void locks?.request(lockOf(key), () => new Promise(() => {}))

  const put = () => {
    const work = read()
    return table.put(key, work && { key, work })
  }
  const save = createLatestWrite(() =>
    put().catch((err: unknown) => pageLog('drafts', 'keeping unfinished work failed', { kind, err }, 'warn')),
  )
  async function take(leftKey: string): Promise<void> {
    const left = await table.get(leftKey)
    if (!left) return
    takeOver(left.work as Work)
    await put()
    await table.put(leftKey, undefined)
  }
  async function takeAll(): Promise<void> {
    for (const { key: leftKey } of await table.getAll()) {
      if (leftKey === key || !leftKey.startsWith(`${kind}:`)) continue
      const takeFree = (lock: Lock | null) => (lock ? take(leftKey) : undefined)
      await (locks ? locks.request(lockOf(leftKey), { ifAvailable: true }, takeFree) : take(leftKey))
    }
  }
  logFailure('taking over unfinished work', takeAll())
  return () => void save()
}
