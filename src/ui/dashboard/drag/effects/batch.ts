/** Gathers what is asked for at one moment and does it together, so that a person is asked once for all. */
export function createBatch<Item>(run: (items: readonly Item[]) => Promise<readonly boolean[]>) {
  let waiting: { item: Item; resolve: (isDone: boolean) => void }[] = []
  async function flush(): Promise<void> {
    const batch = waiting
    waiting = []
    // Whoever runs it has told of a failure.
    const outcomes = await run(batch.map(({ item }) => item)).catch(() => [])
    batch.forEach(({ resolve }, index) => resolve(outcomes[index] ?? false))
  }
  return (item: Item): Promise<boolean> =>
    new Promise((resolve) => {
      waiting.push({ item, resolve })
      if (waiting.length === 1) setTimeout(() => void flush())
    })
}
