/**
 * Bounds the work that one text may cause, however it is made. Whatever scans or builds something charges it; once it
 * is used up, every charge throws `WorkBudgetExceeded`. A unit is about what it takes to read one character.
 */
export interface WorkBudget {
  spend(units: number): void
  /** Charges a new node of a tree. `depth` is how deep it lies, as far as the caller knows. */
  enterNode(depth: number): void
  /** Charges a list, and answers it. */
  wrapArray<Item>(array: Item[]): Item[]
  /** Charges and cuts out a piece of a text. */
  slice(text: string, start: number, end: number): string
}

export class WorkBudgetExceeded extends Error {
  override name = 'WorkBudgetExceeded'
}

/** A node is built several times over, up to its element on the page. */
const unitsPerNode = 20

/** Lets a text of several hundred kilobytes through, and stops any other within a second or two. */
const mostUnits = 3_000_000
/** Deeper trees would overflow the stack of whoever walks them. */
const maxDepth = 100

export function createWorkBudget(): WorkBudget {
  let left = mostUnits
  const spend = (units: number) => {
    left -= units
    if (left < 0) throw new WorkBudgetExceeded('The text takes too much work')
  }
  return {
    spend,
    enterNode(depth) {
      if (depth > maxDepth) throw new WorkBudgetExceeded('The text is nested too deeply')
      spend(unitsPerNode)
    },
    wrapArray(array) {
      spend(array.length)
      return array
    },
    slice(text, start, end) {
      spend(end - start)
      return text.slice(start, end)
    },
  }
}
