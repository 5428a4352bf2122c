/** Runs the jobs with the same key one after another. A failed job does not stop those behind it. */
export function createTurns() {
  const tails = new Map<string, Promise<unknown>>()
  return <Value>(key: string, job: () => Promise<Value> | Value): Promise<Value> => {
    const result = (tails.get(key) ?? Promise.resolve()).then(job)
    const forget = () => {
      if (tails.get(key) === tail) tails.delete(key)
    }
    const tail = result.then(forget, forget)
    tails.set(key, tail)
    return result
  }
}
