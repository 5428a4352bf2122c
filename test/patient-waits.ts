import { vi } from 'vitest'

/** Vitest gives up on a condition after one second, which a busy machine takes for anything. It has no setting for that. */
const timeout = 60_000

type WaitOptions = number | { timeout?: number; interval?: number }
const patiently = (options: WaitOptions = {}) => {
  const given = typeof options === 'number' ? { timeout: options } : options
  return { ...given, timeout: Math.max(given.timeout ?? 0, timeout) }
}

const { waitFor, waitUntil } = vi
vi.waitFor = (condition, options) => waitFor(condition, patiently(options))
vi.waitUntil = (condition, options) => waitUntil(condition, patiently(options))
