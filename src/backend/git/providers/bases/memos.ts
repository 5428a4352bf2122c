import { HoldOffMap } from '#common/collections/hold-off-map.ts'
import { LruMap } from '#common/collections/lru-map.ts'

const memoSize = 200
/** After comparing patches took too long, the same comparison is not tried again for this long. */
const patchCheckBackOffMs = 10 * 60_000

/** Remembers a read for as long as its inputs stay the same. A read that answers nothing is not kept. */
class InputMemo {
  readonly #reads = new LruMap<string, { inputs: readonly unknown[]; read: Promise<unknown> }>(memoSize)

  async get<V>(key: string, inputs: readonly unknown[], read: () => Promise<V | undefined>): Promise<V | undefined> {
    const held = this.#reads.get(key)
    if (held?.inputs.every((input, index) => input === inputs[index])) {
      // The read may have been given up by the caller that started it.
      return (held.read as Promise<V | undefined>).catch(read)
    }
    const entry = { inputs, read: read() }
    this.#reads.set(key, entry)
    let value: V | undefined
    try {
      return (value = await entry.read)
    } finally {
      if (value === undefined && this.#reads.get(key) === entry) this.#reads.delete(key)
    }
  }

  delete(key: string): void {
    this.#reads.delete(key)
  }
}

/** Keys begin with the common path and a NUL. Each entry knows its inputs, so no event has to clear it. */
export const createBaseMemos = () => ({
  baseReflogs: new InputMemo(),
  reflogsFromGit: new InputMemo(),
  branchCheckedOutFrom: new InputMemo(),
  baseMovedForward: new InputMemo(),
  trackingReflogReaches: new InputMemo(),
  headsHolding: new InputMemo(),
  aheadOfMovedBase: new InputMemo(),
  unfinishedPatchChecks: new HoldOffMap<string, true>(patchCheckBackOffMs, memoSize),
})

export type BaseMemos = ReturnType<typeof createBaseMemos>
