import { startStopwatch } from '#backend/foundation/logging/stopwatch.ts'

/** Runs a parser in its timed log scope. Empty output is not parsed, and answers nothing. */
export function timedParse<T>(
  label: string,
  output: string | undefined,
  parse: (output: string) => T,
  describe: (result: T) => string,
): T | undefined {
  using stopwatch = startStopwatch(label)
  if (!output) {
    stopwatch?.stop({ suffix: ' no data' })
    return undefined
  }
  const result = parse(output)
  stopwatch?.stop({ suffix: ` parsed ${describe(result)}` })
  return result
}

/** Logs how long the parser of a list takes; `noun` names its items in the log. */
export function timedListParse<T>(
  label: string,
  noun: string,
  output: string | undefined,
  parse: (output: string) => T[],
): T[] {
  return timedParse(label, output, parse, ({ length }) => `${length} ${noun}`) ?? []
}
