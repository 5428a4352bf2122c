import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { entryFile } from '#backend/foundation/entries.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** A program of its own that speaks the Agent Client Protocol for an agent which doesn't. */
export interface BridgeSource {
  /** The package that holds the bridge, or the address of our own entry to that package. */
  module: string
  /** The name of the bridge's file in a staged runtime. */
  file: string
}

/** The bridges by their ids. */
export const bridgeSources: Readonly<Record<string, BridgeSource>> = {
  'claude-code': { module: pathToFileURL(entryFile('claude-bridge')).href, file: 'claude-bridge.js' },
  codex: { module: '@agentclientprotocol/codex-acp', file: 'codex-acp.js' },
  pi: { module: pathToFileURL(entryFile('pi-bridge')).href, file: 'pi-bridge.js' },
}

/** Where an installed Orvane keeps the scripts that agents run; a development run has none. */
export interface StagedRuntime {
  sourceRoot: string
  packaged: boolean
  logger: ScopedLogger
}

export interface BridgeBundles {
  resolveBridgeBundlePath(bridgeId: string): string
}

export function createBridgeBundles({
  staged,
  sources = bridgeSources,
  resolveModule = (name) => fileURLToPath(import.meta.resolve(name)),
}: {
  staged?: StagedRuntime
  sources?: Readonly<Record<string, BridgeSource>>
  resolveModule?: (name: string) => string
} = {}): BridgeBundles {
  const warned = new Set<string>()

  return {
    resolveBridgeBundlePath(bridgeId) {
      const source = sources[bridgeId]
      if (!source) throw new Error(`Unknown ACP bridge: ${bridgeId}`)
      if (!staged) return resolveModule(source.module)
      const path = join(staged.sourceRoot, source.file)
      if (existsSync(path)) return path
      if (staged.packaged) {
        throw new Error(`Bundled ACP bridge missing at ${path}; this install did not stage its agent runtime`)
      }
      if (!warned.has(bridgeId)) {
        warned.add(bridgeId)
        staged.logger.warn('staged bridge bundle not found, launching the dependency copy instead', { bridgeId, path })
      }
      return resolveModule(source.module)
    },
  }
}
