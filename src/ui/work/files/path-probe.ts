import type { PathFacts } from '#contract/requests/directories.ts'

export type ProbeResult = { state: 'file'; path: string } | { state: 'none' }

/** Finds out which of the paths that a conversation names are files. */
export interface PathProbe {
  /** Answers what is known of a path, without a request. */
  peek: (path: string) => ProbeResult | undefined
  check: (path: string) => Promise<ProbeResult>
}

const pathsPerRequest = 64
/** How long a path counts as missing before it is looked up again: agents often name files that they write next. */
const missingFreshMs = 15_000

const nothing: ProbeResult = { state: 'none' }

/** Creates a probe that looks up paths in batches, because one message can name dozens of files. */
export function createPathProbe(statPaths: (paths: string[]) => Promise<readonly PathFacts[]>): PathProbe {
  const known = new Map<string, { result: ProbeResult; at: number }>()
  const waiting = new Map<string, PromiseWithResolvers<ProbeResult>>()
  const asked = new Map<string, Promise<ProbeResult>>()

  function peek(path: string): ProbeResult | undefined {
    const entry = known.get(path)
    const isFresh = entry?.result.state === 'file' || Date.now() - (entry?.at ?? -Infinity) < missingFreshMs
    return isFresh ? entry?.result : undefined
  }

  async function ask(requests: readonly [path: string, request: PromiseWithResolvers<ProbeResult>][]) {
    const answer = await statPaths(requests.map(([path]) => path)).catch(() => undefined)
    const facts = new Map(answer?.map((each) => [each.path, each]))
    for (const [path, request] of requests) {
      const found = facts.get(path)
      const isFile = found?.exists && found.kind === 'file'
      const result: ProbeResult = isFile ? { state: 'file', path: found.resolvedPath || path } : nothing
      // Nothing is remembered of a request that failed, so that the next one asks again.
      if (answer) known.set(path, { result, at: Date.now() })
      asked.delete(path)
      request.resolve(result)
    }
  }

  function flush() {
    const requests = [...waiting]
    waiting.clear()
    for (let start = 0; start < requests.length; start += pathsPerRequest) {
      void ask(requests.slice(start, start + pathsPerRequest))
    }
  }

  return {
    peek,
    check(path) {
      const result = peek(path)
      if (result) return Promise.resolve(result)
      return asked.getOrInsertComputed(path, () => {
        const request = Promise.withResolvers<ProbeResult>()
        if (waiting.size === 0) queueMicrotask(flush)
        waiting.set(path, request)
        return request.promise
      })
    },
  }
}
