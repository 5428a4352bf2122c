/**
 * Gathers what is asked for at one moment and does it together, so that a person is asked once for all. `missing` is the
 * answer where there is none.
 */
export function createBatch<Item, Answer>(
  run: (items: readonly Item[]) => Promise<readonly Answer[]>,
  missing: Answer,
): (item: Item) => Promise<Answer> {
  let waiting: { item: Item; resolve: (answer: Answer) => void }[] = []
  async function flush(): Promise<void> {
    const batch = waiting
    waiting = []
    // Whoever runs it has told of a failure.
    const answers = await run(batch.map(({ item }) => item)).catch(() => [])
    batch.forEach(({ resolve }, index) => resolve(answers[index] ?? missing))
  }
  return (item) =>
    new Promise((resolve) => {
      waiting.push({ item, resolve })
      if (waiting.length === 1) setTimeout(() => void flush())
    })
}
