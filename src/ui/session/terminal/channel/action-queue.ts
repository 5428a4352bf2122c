import type { TerminalAction } from '#common/terminal/actions.ts'

/** An action that waits to be sent. `typedChars` is how many of its characters a person typed. */
export type QueuedAction = { action: TerminalAction; typedChars: number }

/**
 * The actions that wait to be sent. Neighbours of the same kind are merged: texts are joined, and of several sizes the
 * last one is kept.
 */
export class ActionQueue {
  #items: QueuedAction[] = []

  get isEmpty(): boolean {
    return this.#items.length === 0
  }

  get typedChars(): number {
    return this.#items.reduce((sum, { typedChars }) => sum + typedChars, 0)
  }

  write(text: string, typed: boolean): void {
    const typedChars = typed ? text.length : 0
    const last = this.#items.at(-1)
    if (last?.action.kind === 'input') {
      last.action.data += text
      last.typedChars += typedChars
    } else this.#items.push({ action: { kind: 'input', data: text }, typedChars })
  }

  resize(cols: number, rows: number): void {
    const action = { kind: 'resize', cols, rows } as const
    const last = this.#items.at(-1)
    if (last?.action.kind === 'resize') last.action = action
    else this.#items.push({ action, typedChars: 0 })
  }

  /** Removes and answers the next action, or the beginning of one that is longer than `maxUnits`. */
  take(maxUnits = Infinity): QueuedAction | undefined {
    const [first] = this.#items
    if (first?.action.kind !== 'input' || first.action.data.length <= maxUnits) return this.#items.shift()
    const { data } = first.action
    const end = isHighSurrogate(data, maxUnits - 1) ? maxUnits - 1 : maxUnits
    const typedChars = Math.min(first.typedChars, end)
    this.#items[0] = {
      action: { kind: 'input', data: data.slice(end) },
      typedChars: first.typedChars - typedChars,
    }
    return { action: { kind: 'input', data: data.slice(0, end) }, typedChars }
  }

  /** Drops all input, but keeps the last size: the terminal still needs it. */
  dropInput(): { typedChars: number } {
    const { typedChars } = this
    const size = this.#items.findLast(({ action }) => action.kind === 'resize')
    this.#items = size ? [size] : []
    return { typedChars }
  }

  clear(): void {
    this.#items = []
  }
}

const isHighSurrogate = (text: string, index: number) => /[\uD800-\uDBFF]/.test(text.charAt(index))
