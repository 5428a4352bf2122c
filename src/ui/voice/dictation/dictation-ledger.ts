/** What a dictation did to a draft: its text was added at the end, or replaced text that was dictated before. */
export interface DictationOutcome {
  kind: 'append' | 'replace'
  inserted: string
  /** The earlier dictated text that was replaced. */
  replaced?: string
  /** The draft after the result. */
  next: string
}

/** What the engine heard, and what the person wrote in its place. */
export interface HeardAndWritten {
  heard: string
  written: string
}

/** Compares what was dictated with the text that it ended up in. */
export type AnalyzeDictation = (
  dictated: readonly string[],
  text: string,
  options?: Readonly<Record<string, unknown>>,
) => readonly HeardAndWritten[]

/** Keeps what was dictated into a draft, so that an engine can learn from how it was corrected. */
export interface DictationLedger {
  record(outcome: DictationOutcome): void
  analyze(text: string, options?: Readonly<Record<string, unknown>>): readonly HeardAndWritten[]
  /**
   * Call it with a text that is being sent, and `accept` once that has arrived. `accept` answers the corrections, each
   * phrase only once.
   */
  prepare(text: string): { accept(): readonly HeardAndWritten[] }
  isEmpty(): boolean
  reset(): void
}

const maxEntries = 20
/** Longer texts were read out rather than spoken freely, so nothing is learned from them. */
const maxEntryLength = 2000

export function createDictationLedger(analyze: AnalyzeDictation): DictationLedger {
  interface Entry {
    text: string
  }
  let entries: Entry[] = []
  const analyzed = new WeakSet<Entry>()
  const textsOf = (list: readonly Entry[]) => list.map(({ text }) => text)

  const add = (text: string) => {
    if (text.trim() !== '' && text.length <= maxEntryLength) entries = [...entries, { text }].slice(-maxEntries)
  }
  return {
    record({ kind, inserted, replaced = '' }) {
      if (kind === 'replace') entries = entries.slice(0, findReplacedStart(textsOf(entries), replaced))
      add(inserted)
    },
    analyze: (text, options) => analyze(textsOf(entries), text, options),
    prepare(text) {
      const sent = entries
      return {
        accept() {
          entries = entries.filter((entry) => !sent.includes(entry))
          const fresh = sent.filter((entry) => !analyzed.has(entry))
          for (const entry of fresh) analyzed.add(entry)
          try {
            return fresh.length > 0 ? analyze(textsOf(fresh), text) : []
          } catch {
            // A failure must not keep the prompt from being sent; then nothing is learned from it.
            return []
          }
        },
      }
    },
    isEmpty: () => entries.length === 0,
    reset() {
      entries = []
    },
  }
}

/**
 * Answers the index of the first entry that `replaced` was made of, or the number of entries when it was made of none.
 */
function findReplacedStart(entries: readonly string[], replaced: string): number {
  let start = entries.length
  for (let place = entries.length - 1; place >= 0; place--) {
    const joined = entries.slice(place).join(' ')
    if (joined === replaced) return place
    if (!replaced.endsWith(` ${joined}`)) break
    start = place
  }
  return start
}
