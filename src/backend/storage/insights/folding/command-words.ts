/*
 * Walks the steps of commands and tallies pairs of a prefix and the word after it, with the number
 * of calls and the latest time. A prefix is a program or a program with its second word, and an
 * empty word counts the prefix itself. The vocabulary decides which new words may enter the tally,
 * which keeps arbitrary arguments from filling it.
 */
import type { CommandStep } from '../commands/command-steps.ts'
import type { WordCount } from '../store/rows.ts'
import { maxUnknownWords, type CommandVocabulary } from '../store/vocabulary.ts'

/**
 * The steps of one command, with its time. A null time is replaced by the caller's default when
 * counting.
 */
export interface TimedSteps {
  steps: readonly CommandStep[]
  at: number | null
}

/** Counts which words follow which programs. Words after a prefix that takes any argument aren't counted. */
export function countCommandVocabulary(
  commands: Iterable<TimedSteps>,
  vocabulary: CommandVocabulary,
  defaultTime: number,
): WordCount[] {
  const counts = new Map<string, WordCount>()
  const unknownWords = new Map<string, number>()

  // For example, the chain `git`, `commit`, `x` can add four pairs: `git` alone, `git` with
  // `commit`, `git commit` alone, and `git commit` with `x`.
  function count(prefix: string, word: string, at: number) {
    // The NUL keeps the two parts apart: without it, prefix `a b` with word `c` could share a key
    // with prefix `a` and word `b c`.
    const key = `${prefix}\0${word}`
    const known = counts.get(key)
    if (known) {
      known.calls += 1
      known.lastAt = Math.max(known.lastAt, at)
      return
    }
    // The limit applies only to words that are new to both the tally and the vocabulary. A word
    // admitted earlier returned above, so it goes on being counted after its prefix has reached
    // the limit.
    if (word !== '' && !vocabulary.knows(prefix, word)) {
      const seen = unknownWords.get(prefix) ?? 0
      if (vocabulary.takesArguments(prefix) || seen >= maxUnknownWords) return
      unknownWords.set(prefix, seen + 1)
    }
    counts.set(key, { prefix, word, calls: 1, lastAt: at })
  }

  for (const { steps, at } of commands) {
    const time = at ?? defaultTime
    for (const { chain, fixed, opaque } of steps) {
      const [program, second, third] = chain
      if (program === undefined) continue
      count(program, '', time)
      if (opaque || second === undefined) continue
      count(program, second, time)
      // With fewer than two fixed words, the second may be a mere argument, so it forms a prefix
      // only if the vocabulary knows it.
      if (fixed < 2 && !vocabulary.knows(program, second)) continue
      const prefix = `${program} ${second}`
      count(prefix, '', time)
      if (third !== undefined) count(prefix, third, time)
    }
  }
  return [...counts.values()]
}
