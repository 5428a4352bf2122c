/** Runs jobs one after another, in the order of their calls. A failed one doesn't stop those behind it. */
export function oneAtATime(): <T>(job: () => Promise<T>) => Promise<T> {
  let tail: Promise<unknown> = Promise.resolve()
  return (job) => {
    const result = tail.then(job)
    tail = result.catch(() => {})
    return result
  }
}
