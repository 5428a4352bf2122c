/**
 * A list that grows without being copied. All versions share one buffer, and each sees only the rows that it had when
 * it was made. So every state of a stream has its own list, and adding a row takes the same time however many there
 * are.
 */
export class AppendOnlyRows<Row> {
  readonly #buffer: Row[]
  readonly length: number

  private constructor(buffer: Row[]) {
    this.#buffer = buffer
    this.length = buffer.length
  }

  static of<Row>(rows: readonly Row[]): AppendOnlyRows<Row> {
    return new AppendOnlyRows([...rows])
  }

  append(row: Row): AppendOnlyRows<Row> {
    // Another value that shares the buffer has already added rows to it, so this one goes on in a copy.
    const buffer = this.#buffer.length === this.length ? this.#buffer : this.toArray()
    buffer.push(row)
    return new AppendOnlyRows(buffer)
  }

  toArray(): Row[] {
    return this.#buffer.slice(0, this.length)
  }
}
