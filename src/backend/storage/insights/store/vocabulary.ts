/*
 * Learns which words after a command prefix are subcommands, from how sessions use them. Sessions
 * add their counts to `command_vocab_counts`; `learnVocabulary` promotes words that pass the
 * thresholds to `command_vocab` and then clears counts it no longer needs. `readVocabulary` loads
 * that table into a set, so a vocabulary read earlier doesn't see what is learned later.
 */
import type { InsightsDatabase } from '../database/insights-database.ts'
import type { WordCount } from './rows.ts'

/** What is known about the commands that agents run: which words after a program are subcommands. */
export interface CommandVocabulary {
  /** Whether the word belongs to the prefix as a subcommand, and isn't an argument. */
  knows(prefix: string, word: string): boolean
  /** Whether any word may follow the prefix. */
  takesArguments(prefix: string): boolean
}

export interface VocabularyStore {
  readVocabulary(): CommandVocabulary
  replaceSessionVocab(sessionId: string, counts: WordCount[]): void
  addSessionVocab(sessionId: string, counts: WordCount[]): void
  learnVocabulary(now: number): { learned: number; argumentPrefixes: number }
}

/** A prefix with more unknown words after it than this takes arguments. */
export const maxUnknownWords = 50
/** How often, and in how many sessions, a word must be used to count as known: arguments rarely come back. */
const knownFromCalls = 5
const knownFromSessions = 2
const countLifetimeMs = 90 * 24 * 60 * 60_000

export function createVocabularyStore(database: InsightsDatabase): VocabularyStore {
  const learn = (prefix: string, word: string, now: number) =>
    database.run('INSERT INTO command_vocab (prefix, word, learned_at) VALUES (?, ?, ?) ON CONFLICT DO NOTHING', [
      prefix,
      word,
      now,
    ]).changes

  function add(sessionId: string, counts: WordCount[]) {
    // A row that is already stored gets the new calls on top: 3 stored and 2 added make 5. The
    // later of the two times stays.
    for (const { prefix, word, calls, lastAt } of counts) {
      database.run(
        `INSERT INTO command_vocab_counts (session_id, prefix, word, calls, last_at) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET calls = calls + excluded.calls, last_at = max(last_at, excluded.last_at)`,
        [sessionId, prefix, word, calls, lastAt],
      )
    }
  }

  return {
    readVocabulary() {
      const rows = database.all<{ prefix: string; word: string }>('SELECT prefix, word FROM command_vocab')
      // The NUL keeps prefix and word apart in one key. A row with an empty word marks a prefix
      // that takes arguments, so `knows` must reject '' or it would take that mark for a
      // subcommand.
      const words = new Set(rows.map(({ prefix, word }) => `${prefix}\0${word}`))
      return {
        knows: (prefix, word) => word !== '' && words.has(`${prefix}\0${word}`),
        takesArguments: (prefix) => words.has(`${prefix}\0`),
      }
    },
    addSessionVocab: (sessionId, counts) => database.transaction(() => add(sessionId, counts)),
    replaceSessionVocab: (sessionId, counts) =>
      database.transaction(() => {
        // Without this, `add` would sum the new counts onto the old ones.
        database.run('DELETE FROM command_vocab_counts WHERE session_id = ?', [sessionId])
        add(sessionId, counts)
      }),
    learnVocabulary: (now) =>
      database.transaction(() => {
        // Both limits must hold: rows of 4 and 1 calls qualify, a single row of 20 calls doesn't.
        const used = database.all<{ prefix: string; word: string }>(
          `SELECT prefix, word FROM command_vocab_counts WHERE word <> ''
           GROUP BY prefix, word HAVING sum(calls) >= ? AND count(*) >= ?`,
          [knownFromCalls, knownFromSessions],
        )
        // `learn` answers 0 for a row that already exists, so the total holds new words alone.
        const learned = used.reduce((total, { prefix, word }) => total + learn(prefix, word, now), 0)
        // Runs after the promotion, so that words learned just now don't count as unknown. With 50
        // unknown words a prefix stays as it is; the 51st makes it take arguments.
        const crowded = database.all<{ prefix: string }>(
          `SELECT prefix FROM command_vocab_counts AS counted WHERE word <> '' AND NOT EXISTS (
             SELECT 1 FROM command_vocab WHERE prefix = counted.prefix AND word = counted.word
           ) GROUP BY prefix HAVING count(DISTINCT word) > ?`,
          [maxUnknownWords],
        )
        const argumentPrefixes = crowded.reduce((total, { prefix }) => total + learn(prefix, '', now), 0)
        // Once a prefix takes arguments, the counts of its unknown words are dropped, while those
        // of its known words stay.
        database.run(`
          DELETE FROM command_vocab_counts WHERE word <> ''
          AND prefix IN (SELECT prefix FROM command_vocab WHERE word = '')
          AND NOT EXISTS (SELECT 1 FROM command_vocab AS known
            WHERE known.prefix = command_vocab_counts.prefix AND known.word = command_vocab_counts.word)`)
        // Old counts expire here, but learned words stay in `command_vocab`.
        database.run('DELETE FROM command_vocab_counts WHERE last_at < ?', [now - countLifetimeMs])
        return { learned, argumentPrefixes }
      }),
  }
}
