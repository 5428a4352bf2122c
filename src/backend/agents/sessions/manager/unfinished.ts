/** For operations whose own file is still being written. The last of them takes this file along. */
export function unfinished(operation: string): never {
  throw new Error(`${operation} is not available yet`)
}
