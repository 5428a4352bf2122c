import { createContext, use, useMemo, useState, type ReactNode } from 'react'

interface Choices {
  made: ReadonlyMap<string, unknown>
  change: (key: string, toNext: (before: unknown) => unknown) => void
}

const ChoicesContext = createContext<Choices | null>(null)

/** Keeps what was chosen on the steps while the person goes back and forth between them. */
export function KeptChoices({ children }: { children: ReactNode }) {
  const [made, setMade] = useState<Choices['made']>(new Map())
  const choices = useMemo<Choices>(
    () => ({ made, change: (key, toNext) => setMade((all) => new Map(all).set(key, toNext(all.get(key)))) }),
    [made],
  )
  return <ChoicesContext value={choices}>{children}</ChoicesContext>
}

/** Like `useState`, for a choice that outlives its step. Each key has one type. */
export function useKeptChoice<T>(key: string, first: T): [choice: T, choose: (toNext: (before: T) => T) => void] {
  const choices = use(ChoicesContext)
  if (!choices) throw new Error('The steps stand in KeptChoices')
  const read = (value: unknown) => (value === undefined ? first : (value as T))
  return [read(choices.made.get(key)), (toNext) => choices.change(key, (before) => toNext(read(before)))]
}
