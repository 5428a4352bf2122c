import { recordOf } from '#common/json/read.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { PackageDocument } from '#backend/agents/adapters/members/install.ts'
import { runAgentProgram } from '../discovery/agent-program.ts'

/** The package registry that the person's own `npm` uses. Without `npm` there is none. */
export interface PackageRegistry {
  /** The registry's address, which ends with a slash. @uncalled */
  readRegistryAddress(): Promise<string | null>
  readPackageDocument(packageName: string, signal: AbortSignal): Promise<PackageDocument | null>
}

const askTimeoutMs = 15_000
const documentTimeoutMs = 60_000

export function createPackageRegistry({
  findNpm,
  envOf,
  fetch,
}: {
  findNpm: () => string | null
  envOf: () => Environment
  fetch: (url: string, init: RequestInit) => Promise<Response>
}): PackageRegistry {
  let address: Promise<string | null> | undefined

  async function askNpm(): Promise<string | null> {
    const npm = findNpm()
    const run =
      npm && (await runAgentProgram(npm, ['config', 'get', 'registry'], { timeoutMs: askTimeoutMs, env: envOf() }))
    const url = run && run.exitCode === 0 ? URL.parse(run.stdout.trim()) : null
    return url && /^https?:$/.test(url.protocol) ? url.href.replace(/\/?$/, '/') : null
  }

  /**
   * Asks `npm` for the address, once for all who ask together. The answer isn't kept, because the person may change it
   * at any time.
   */
  const readRegistryAddress = () => (address ??= askNpm().finally(() => (address = undefined)))

  return {
    readRegistryAddress,
    async readPackageDocument(packageName, signal) {
      const registry = await readRegistryAddress()
      if (!registry) return null
      try {
        const answer = await fetch(registry + packageName.replace('/', '%2f'), {
          // The short form: the whole one holds the read-me of every version.
          headers: { Accept: 'application/vnd.npm.install-v1+json, application/json;q=0.5' },
          signal: AbortSignal.any([signal, AbortSignal.timeout(documentTimeoutMs)]),
        })
        const document: unknown = await answer.json()
        return answer.ok ? (recordOf(document) ?? null) : null
      } catch {
        return null
      }
    },
  }
}
