import type { JsonRecord } from '#common/json/read.ts'
import type { PreparedNativeHookRun } from '#backend/agents/adapters/members/hooks.ts'
import { buildTableText, type SupportedBuild } from './builds.ts'
import { noticePrefix } from './notices.ts'
import { sanitizeObservation } from './observation.ts'
import { createPatcher } from './patching.ts'

interface LoaderParts {
  patches: SupportedBuild[]
  /** The script for which native hooks were prepared; any other script sends no hook events. */
  provenEntry: string | undefined
  prefix: string
  patcher: ReturnType<typeof createPatcher>
  sanitize: typeof sanitizeObservation
  load: (url: string) => Promise<{ sendSealedEvent(run: PreparedNativeHookRun, facts: object): Promise<unknown> }>
}

/**
 * Runs inside the program, before its own code, and may use nothing outside itself. Patched code finds what it needs at
 * `globalThis[Symbol.for('orvane.auggie')]`.
 */
function runLoader({ patches, provenEntry, prefix, patcher, sanitize, load }: LoaderParts): void {
  // First of all: neither the agent nor what it starts may see the hook token, or inherit the loader.
  const given: Record<string, string | undefined> = {}
  for (const name of Object.keys(process.env).filter((one) => one.startsWith('ORVANE_AUGGIE_'))) {
    given[name.slice('ORVANE_AUGGIE_'.length)] = process.env[name]
    delete process.env[name]
  }
  if (given.BASE_NODE_OPTIONS) process.env.NODE_OPTIONS = given.BASE_NODE_OPTIONS
  else delete process.env.NODE_OPTIONS

  const modules = process.getBuiltinModule('node:module')
  const { pathToFileURL } = process.getBuiltinModule('node:url')
  const entry = process.getBuiltinModule('node:fs').realpathSync(process.argv[1] ?? '.')
  const sources: Record<string, string> = {}
  for (const build of patches.filter(({ entryFile }) => entryFile === entry.split(/[\\/]/).at(-1))) {
    const source = patcher.patchScript(entry, build)
    if (source === undefined) continue
    const extension = build.prebundledMcp && patcher.patchExtension(entry, build.prebundledMcp)
    sources[pathToFileURL(entry).href] = source
    if (extension) sources[pathToFileURL(extension.path).href] = extension.source
  }
  if (Object.keys(sources).length === 0) {
    // Unpatched, it would go on in another copy of the history, or at another effort.
    if (given.REQUIRE_EXPLICIT_EFFORT || given.REQUIRE_SAFE_CONTINUATION)
      throw new Error('Auggie changed while it was starting. Retry the launch.')
    return
  }

  const read = (name: string): unknown => JSON.parse(given[`${name}_SECRET`] ?? 'null')
  const run = entry === provenEntry ? (read('NATIVE_HOOK') as PreparedNativeHookRun | null) : null
  const relay = run && load(run.relayModuleUrl).catch(() => null)
  Reflect.set(globalThis, Symbol.for('orvane.auggie'), {
    launchSelection: read('LAUNCH_SELECTION'),
    historySelection: read('HISTORY_SELECTION'),
    mcpServers: read('MCP_CONFIG') ?? [],
    requiresExplicitEffort: given.REQUIRE_EXPLICIT_EFFORT === '1',
    requiresSafeContinuation: given.REQUIRE_SAFE_CONTINUATION === '1',
    isProbe: given.MCP_PROBE === '1',
    notice: (reason: string, server?: string) =>
      process.stderr.write(`${prefix}${JSON.stringify({ reason, server })}\n`),
    async hook(event: string, payload: JsonRecord) {
      await (await relay)?.sendSealedEvent(run!, { event, hookInput: sanitize(payload) })
    },
  })

  if (typeof modules.registerHooks === 'function') {
    modules.registerHooks({
      load: (url, context, next) => ({ ...next(url, context), ...(url in sources && { source: sources[url] }) }),
    })
  } else {
    // The program also runs on versions of Node that have load hooks only in a thread of their own.
    const hooks =
      'let s;export const initialize=d=>{s=d},load=async(u,c,n)=>({...await n(u,c),...u in s&&{source:s[u]}})'
    modules.register(`data:text/javascript,${encodeURIComponent(hooks)}`, { data: sources })
  }
}

/** The option of Node that loads the loader. It holds the loader itself, so no file has to outlive the back end. */
export function loaderOption(builds: readonly SupportedBuild[], provenEntry: string | undefined): string {
  const source = `const patches = [];
${buildTableText(builds)}
(${runLoader.toString()})({
  ...${JSON.stringify({ provenEntry, prefix: noticePrefix })}, patches, load: (url) => import(url),
  patcher: (${createPatcher.toString()})(), sanitize: ${sanitizeObservation.toString()},
})`
  return `--import=data:text/javascript;base64,${Buffer.from(source).toString('base64')}`
}
