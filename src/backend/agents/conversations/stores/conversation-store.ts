/** A record as its program wrote it. */
export interface StoredRecord {
  start: number
  end: number
  record: unknown
  /** About how many bytes the record takes in the store. */
  bytes: number
}

export interface StoreRead {
  /** The place of the next record. */
  next: number
  isDone: boolean
}

/** One conversation, opened for a read. */
export interface ConversationStore extends AsyncDisposable {
  /** The place that the next new record will have. */
  readonly size: number
  /** The place from which on records may still change. */
  readonly settled: number
  /** Milliseconds. */
  readonly changedAt: number
  /** A text that changes when the records before the place are no longer those that they were. */
  digest(place: number): string | Promise<string>
  /** Proofs that cost less than a digest, or tell more. Only a file of lines has them. */
  readonly proofs?: {
    /** Proves what was read before the place. It holds for as long as the back end lives. */
    current(place: number): string
    holds(proof: string, place: number): Promise<boolean>
    seal(place: number): Promise<string>
  }
  /** The place of the record that lies this many bytes before another place; 0 when there are fewer. */
  back(place: number, bytes: number): number
  /**
   * Passes settled records until about as many bytes were read as the options say. Null when the conversation turned
   * out to be shorter than its size.
   */
  read(from: number, options: StoreReadOptions, onRecord: (record: StoredRecord) => void): Promise<StoreRead | null>
  /** The records after the settled ones. */
  readOpen(from: number): StoredRecord[] | Promise<StoredRecord[]>
}

export interface StoreReadOptions {
  to: number
  bytes: number
  /** `from` may lie inside a record, which is then left out. */
  isCut: boolean
  wordsOnly: boolean
}
