import { fileURLToPath } from 'node:url'

/**
 * Programs and workers that are started by file, beside the one that is running.
 * The build makes one file of each in `dist/`; from source the TypeScript file itself is started.
 */
export const entries = {
  main: 'main/entry.ts',
  'gpu-watchdog': 'main/gpu-guard/watchdog-thread.ts',
  server: 'server/server.ts',
  orbiter: 'orbiter/main.ts',
  'git-reads': 'backend/git/process/reads/read-host.ts',
  'watch-host': 'helpers/watch-host/watch-host.ts',
  'claude-bridge': 'helpers/claude-bridge/claude-bridge.ts',
  'pi-bridge': 'helpers/pi-bridge/pi-bridge.ts',
  'hook-relay': 'helpers/hook-relay/hook-relay.ts',
  'opencode-plugin': 'helpers/opencode-plugin/opencode-plugin.ts',
  'mcp-proxy': 'helpers/mcp-proxy/mcp-proxy.ts',
  conversations: 'backend/agents/conversations/thread/entry.ts',
  'transcript-search': 'backend/server/agents/transcript-search-worker.ts',
  'tracked-snapshot': 'backend/repos/paths/snapshot-worker.ts',
  'file-finder': 'backend/repos/paths/finder-worker.ts',
  'swap-files': 'backend/repos/checkout/swap-worker.ts',
  'diff-search': 'backend/repos/diffs/search-worker.ts',
  'source-parser': 'backend/sync/resolve/source/source-worker.ts',
  askpass: 'helpers/askpass/askpass.ts',
  'askpass-wrapper': 'helpers/askpass-wrapper/askpass-wrapper.ts',
} as const satisfies Record<string, string>

export type EntryName = keyof typeof entries

export function entryFile(name: EntryName): string {
  const fromSource = import.meta.url.endsWith('.ts')
  return fileURLToPath(new URL(fromSource ? `../../${entries[name]}` : `./${name}.js`, import.meta.url))
}
