/*
 * Prepares a running Orbiter for use by an agent session. `bindAgent` first has the runtime trees
 * verified and leased, then works out from their manifests how to start the MCP proxy, and returns
 * a handle that passes calls on to the opened Orbiter. If no lease can be had, the Orbiter is
 * stopped and binding fails, so a returned handle implies that the files it runs from are held.
 */
import { join } from 'node:path'
import { isRecord, textOf } from '#common/json/read.ts'
import type { NativeHookLaunchStatus } from './native-hook-launch.ts'
import { acquireRuntimeLease, findOrbiterLease } from '../runtimes/lease-files.ts'
import { findEntry, type RuntimeManifest } from '../runtimes/manifest.ts'
import { verifyPublishedRuntime } from '../runtimes/published-runtime.ts'
import { mcpProxyPath, scriptRuntimeName } from '../runtimes/runtime-names.ts'
import { OrbiterHostError } from './errors.ts'
import type { HostContext } from './host-context.ts'
import { mcpTokenOfChat } from './mcp-token.ts'
import type { OpenedOrbiter } from './opened-orbiter.ts'
import type { OrbiterAgentBinding } from './orbiter-lifecycle.ts'
import { parseLogDirectory } from './session-directory.ts'
import { isForeignIncarnation, pidNamespaceOf, type DetachPolicy } from './survival-policy.ts'

/** Agents that reach MCP servers over HTTP, and so need no proxy. */
const withoutMcpProxy = new Set(['claude-code'])

interface RuntimeTree {
  path: string
  manifest: RuntimeManifest
}

/**
 * Verifies the files from which an Orbiter runs, and takes a lease so that they stay while the Orbiter may need them.
 */
export async function readRuntimeTrees(
  context: HostContext,
  orbiter: OpenedOrbiter,
  policy: DetachPolicy,
  onDisposition: (disposition: NativeHookLaunchStatus) => void = () => {},
): Promise<RuntimeTree[]> {
  const { record } = orbiter
  // Checked first, because the record's directory and digests decide below what is verified and
  // leased.
  if (record.installId !== context.dataDirectoryInstallId) {
    throw new Error('Orbiter belongs to a different installation')
  }
  const { root } = parseLogDirectory(record.logDirectory ?? '')
  // One tree that fails verification rejects the whole read. That happens before the lease is
  // tried, so the error goes straight to the caller and the Orbiter is not stopped here.
  const trees = await Promise.all(
    record.runtimeRefs.map(async (digest) => {
      // Condemned or not, the Orbiter runs from it.
      const expected = { expectedDigest: digest, allowCondemned: true }
      const { runtimePath, manifest } = await verifyPublishedRuntime(join(root, digest), expected)
      return { path: runtimePath, manifest }
    }),
  )
  try {
    await keepLeased(root, orbiter, policy)
  } catch (err) {
    await stopWithoutLease(context, orbiter, err, onDisposition)
  }
  // Reached only with a lease in place, since `stopWithoutLease` always throws.
  return trees
}

async function keepLeased(root: string, { record }: OpenedOrbiter, policy: DetachPolicy): Promise<void> {
  const { installId, sessionId, incarnationId, runtimeRefs, orbiter: owner } = record
  const found = await findOrbiterLease(root, incarnationId)
  // A lease that was found suffices only if it covers every runtime in use. With refs A and B and
  // a lease on A alone, a new lease is taken for both.
  if (found && runtimeRefs.every((digest) => found.lease.runtimeDigests.includes(digest))) return
  const names = { installId, sessionId, generation: incarnationId, runtimeDigests: runtimeRefs }
  const pidNamespace = pidNamespaceOf(record)
  await acquireRuntimeLease(root, {
    ...names,
    holder: 'orbiter',
    owner,
    ...policy,
    ...(pidNamespace && { pidNamespace }),
  })
}

/** Ends an Orbiter that got no lease, because its files could be deleted at any time. */
async function stopWithoutLease(
  { logger }: HostContext,
  orbiter: OpenedOrbiter,
  cause: unknown,
  onDisposition: (disposition: NativeHookLaunchStatus) => void,
): Promise<never> {
  const { sessionId, incarnationId } = orbiter.record
  const fields = { sessionId, incarnationId, err: cause }
  logger.warn('orbiter: runtime lease could not be restored; stopping the orbiter', fields)
  try {
    await orbiter.stop()
  } catch (err) {
    // The outcome is reported before the detach, and a failing detach is ignored, so that the
    // caller always gets `stop-unconfirmed`. Its cause is the failed stop; the lease failure is
    // found in the warning above.
    onDisposition({ status: 'unresolved' })
    await orbiter.detach().catch(() => {})
    const message = 'Stopping an orbiter whose runtime lease could not be restored was not confirmed'
    throw new OrbiterHostError('stop-unconfirmed', message, { cause: err })
  }
  onDisposition({ status: 'stopped' })
  throw new OrbiterHostError('orbiter-dead', 'Orbiter was stopped, since its runtime lease could not be restored', {
    cause,
  })
}

/** Prepares everything that a session needs of the Orbiter that hosts its agent. */
export async function bindAgent(
  context: HostContext,
  orbiter: OpenedOrbiter,
  policy: DetachPolicy,
  onDisposition?: (disposition: NativeHookLaunchStatus) => void,
): Promise<OrbiterAgentBinding> {
  const { mcpPort } = orbiter.connection.welcome
  // Comes before the trees are read, so an Orbiter without forwarding is turned down without
  // taking a lease or being stopped. A port of 0 counts as none.
  if (!mcpPort || !orbiter.connection.supports('mcp-forwarder')) throw new Error('Orbiter lacks stable MCP forwarding')
  const mcpProxy = findMcpProxy(await readRuntimeTrees(context, orbiter, policy, onDisposition))
  const { record } = orbiter
  return {
    // A getter, so that callers see the connection the Orbiter holds at the time of access, not
    // the one at binding. `mcpPort` and `mcpToken`, in contrast, are fixed when the binding is
    // made.
    get connection() {
      return orbiter.connection
    },
    db: orbiter.db,
    scope: orbiter.scope,
    record,
    foreignIncarnation: isForeignIncarnation(record),
    mcpPort,
    mcpToken: mcpTokenOf(record),
    ...(mcpProxy && { mcpProxy }),
    get mcpHandoverKeepsPairs() {
      return orbiter.mcpHandoverKeepsPairs
    },
    setMcpUpstream: (port) => orbiter.setMcpUpstream(port),
    detach: () => orbiter.detach(),
    stop: () => orbiter.stop(),
    redial: () => orbiter.redial(),
  }
}

function findMcpProxy(trees: RuntimeTree[]): { command: string; args: readonly string[] } | undefined {
  const missing = new Error('Orbiter runtime lacks its MCP proxy')
  const scripts = trees.find(({ manifest }) => manifest.adapter === scriptRuntimeName)
  const agent = trees.find(({ manifest }) => manifest.adapter !== scriptRuntimeName)
  if (!agent) throw missing
  // Returns before the checks below, so the runtime of such an agent may lack an interpreter or
  // the proxy script.
  if (withoutMcpProxy.has(agent.manifest.adapter)) return undefined
  // The interpreter comes from the script runtime if there is one. A single tree has to bring its
  // own, while two trees without a script runtime leave no source and end in the error.
  const source = scripts ?? (trees.length === 1 ? agent : undefined)
  // Exactly one `node` entry is accepted, since with two there would be no telling which one
  // should run the proxy.
  const [interpreter, ...others] = source?.manifest.entries.filter(({ kind }) => kind === 'node') ?? []
  if (!source || !interpreter || others.length > 0 || !findEntry(agent.manifest, mcpProxyPath)) throw missing
  // The two paths can lie in different trees: the interpreter in the script runtime, the proxy
  // script always in the agent's.
  return { command: join(source.path, interpreter.path), args: [join(agent.path, mcpProxyPath)] }
}

/**
 * The token for the workspace tools. A program in a terminal got its token at its start, and can't be given another.
 */
function mcpTokenOf({ recovery, bearerToken }: Pick<OpenedOrbiter['record'], 'recovery' | 'bearerToken'>): string {
  const { state } = recovery
  const kept = isRecord(state) && state.kind === 'pty' ? textOf(state.mcpToken) : undefined
  // Only a record whose state is of kind `pty` can hold a kept token. In all other cases the token
  // is derived from the Orbiter's bearer token.
  return kept ?? mcpTokenOfChat(bearerToken)
}
