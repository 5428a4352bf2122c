/** A record as its program wrote it. */
export interface StoredRecord {
  start: number
  end: number
  record: unknown
  /** About as many as it takes in the store. */
  bytes: number
}

export interface StoreRead {
  /** Where the next record lies. */
  next: number
  isDone: boolean
}

/** One conversation, opened for a read. */
export interface ConversationStore extends AsyncDisposable {
  /** Where the record after the last will lie. */
  readonly size: number
  /** What lies from here on may still change. */
  readonly settled: number
  /** Milliseconds. */
  readonly changedAt: number
  /** Another one when the records before the place are not those that they were. */
  digest(place: number): string | Promise<string>
  /** Only a file of lines has proofs that cost less than a digest, or tell more. */
  readonly proofs?: {
    /** Of what was read before the place, for as long as the back end lives. */
    current(place: number): string
    holds(proof: string, place: number): Promise<boolean>
    seal(place: number): Promise<string>
  }
  /** The place of the record that lies so many bytes before another place; 0 when there are less. */
  back(place: number, bytes: number): number
  /** Passes settled records until about so many bytes were read. Null when the conversation ended before its size. */
  read(from: number, options: StoreReadOptions, onRecord: (record: StoredRecord) => void): Promise<StoreRead | null>
  /** What has come after the settled records. */
  readOpen(from: number): StoredRecord[] | Promise<StoredRecord[]>
}

export interface StoreReadOptions {
  to: number
  bytes: number
  /** `from` may lie inside a record, which is then left out. */
  isCut: boolean
  wordsOnly: boolean
}
