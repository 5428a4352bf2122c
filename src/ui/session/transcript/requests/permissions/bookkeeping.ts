import { parentToolCallOf, readSubagentThreadLink } from '#common/agents/tool-call-meta.ts'
import { toolCallPresentationKind } from '#ui/session/transcript/rows/entries/presentation-kind.ts'
import type { PermissionRequestEntry, ToolCallEntry, TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { isApproving } from './approval-state.ts'

/** Tells which permission requests are shown in the row of their tool call instead of one of their own. */
export interface PermissionBookkeeping {
  /** Ids of the rows that the list leaves out. */
  supersededPermissionIds: ReadonlySet<string>
  /** The waiting requests by tool call id. */
  pendingByToolCallId: ReadonlyMap<string, PermissionRequestEntry>
  deniedByToolCallId: ReadonlyMap<string, PermissionRequestEntry>
  /** The requests for a subagent's own tool calls, in order, by the tool call that started the subagent. */
  subagentPermissionsByParent: ReadonlyMap<string, readonly PermissionRequestEntry[]>
}

export const noPermissions: PermissionBookkeeping = {
  supersededPermissionIds: new Set(),
  pendingByToolCallId: new Map(),
  deniedByToolCallId: new Map(),
  subagentPermissionsByParent: new Map(),
}

/** Assigns the requests to rows. A request goes to its tool call only when that call's row can show it. */
export function buildPermissionBookkeeping(entries: readonly TranscriptEntry[]): PermissionBookkeeping {
  let calls: ReadonlyMap<string, ToolCallEntry> | undefined
  const superseded = new Set<string>()
  const pending = new Map<string, PermissionRequestEntry>()
  const denied = new Map<string, PermissionRequestEntry>()
  const byParent = new Map<string, PermissionRequestEntry[]>()
  let firstUsed: PermissionRequestEntry | undefined

  for (const request of entries) {
    if (request.type !== 'permission_request' || !request.toolCall.toolCallId) continue
    calls ??= toolCallsById(entries)
    const call = calls.get(request.toolCall.toolCallId)
    if (!call) continue
    const { toolCallId } = call
    const kind = toolCallPresentationKind(call)
    switch (kind) {
      case 'subagent-child': {
        const parent = calls.get(call.parentToolCallId ?? '')
        if (!parent || !hasOwnThread(parent)) continue
        const ofParent = byParent.get(parent.toolCallId)
        if (ofParent) ofParent.push(request)
        else byParent.set(parent.toolCallId, [request])
        break
      }
      case 'plain':
      case 'diff':
      case 'artifact':
        if (request.abandoned) continue
        // The last open request of a call is shown. When that is answered, an earlier one shows again.
        if (!request.resolved) pending.set(toolCallId, request)
        break
      case 'plan':
        break
      default:
        continue
    }
    // An agent may ask several times for the same call, and the last answer counts.
    if (isDenied(request)) denied.set(toolCallId, request)
    else denied.delete(toolCallId)
    // The answer to a plan has a row of its own.
    if (kind !== 'plan') superseded.add(request.id)
    firstUsed ??= request
  }
  if (!firstUsed) return noPermissions
  return keepIdentity(firstUsed, {
    supersededPermissionIds: superseded,
    pendingByToolCallId: pending,
    deniedByToolCallId: denied,
    subagentPermissionsByParent: byParent,
  })
}

const isDenied = (request: PermissionRequestEntry) => request.resolved && !request.abandoned && !isApproving(request)

/** Whether the tool call's card shows its subagent's steps. */
const hasOwnThread = ({ isSubagent }: ToolCallEntry) => isSubagent === true

function toolCallsById(entries: readonly TranscriptEntry[]): Map<string, ToolCallEntry> {
  const calls = new Map<string, ToolCallEntry>()
  for (const entry of entries) if (entry.type === 'tool_call') calls.set(entry.toolCallId, entry)
  return calls
}

/**
 * The last result for each first request. Its equal parts are used again, because rows render anew when they get
 * another object.
 */
const known = new WeakMap<PermissionRequestEntry, PermissionBookkeeping>()

function keepIdentity(key: PermissionRequestEntry, next: PermissionBookkeeping): PermissionBookkeeping {
  const before = known.get(key) ?? noPermissions
  const supersededPermissionIds = keepEqual(before.supersededPermissionIds, next.supersededPermissionIds)
  const pendingByToolCallId = keepEqual(before.pendingByToolCallId, next.pendingByToolCallId)
  const deniedByToolCallId = keepEqual(before.deniedByToolCallId, next.deniedByToolCallId)
  const lists = new Map(
    [...next.subagentPermissionsByParent].map(([id, requests]) => {
      const earlier = before.subagentPermissionsByParent.get(id)
      return [id, earlier && haveSameItems(earlier, requests) ? earlier : requests]
    }),
  )
  const subagentPermissionsByParent = keepEqual(before.subagentPermissionsByParent, lists)
  const isSame =
    supersededPermissionIds === before.supersededPermissionIds &&
    pendingByToolCallId === before.pendingByToolCallId &&
    deniedByToolCallId === before.deniedByToolCallId &&
    subagentPermissionsByParent === before.subagentPermissionsByParent
  const result = isSame
    ? before
    : { supersededPermissionIds, pendingByToolCallId, deniedByToolCallId, subagentPermissionsByParent }
  known.set(key, result)
  return result
}

interface Entries {
  entries(): Iterable<readonly [unknown, unknown]>
}

const keepEqual = <Part extends Entries>(before: Part, next: Part): Part =>
  haveSameItems([...before.entries()].flat(), [...next.entries()].flat()) ? before : next

const haveSameItems = (before: readonly unknown[], next: readonly unknown[]) =>
  before.length === next.length && before.every((item, index) => item === next[index])

export interface AttributedPermissions {
  /** The subtree's requests that have rows of their own. */
  attributed: readonly PermissionRequestEntry[]
  /** How many requests wait in other parts of the session. */
  pendingOutside: number
  /** The ids of all requests of the subtree. */
  inside: ReadonlySet<string>
}

/**
 * Separates the waiting requests of one subagent, with its own subagents, from the others. `rootToolCallId` is the tool
 * call that started it.
 */
export function attributePendingPermissions(
  entries: readonly TranscriptEntry[],
  { supersededPermissionIds, subagentPermissionsByParent }: PermissionBookkeeping,
  toolCalls: readonly ToolCallEntry[],
  threads: ReadonlyMap<string, string>,
  rootToolCallId: string,
): AttributedPermissions {
  const parents = new Map(toolCalls.map(({ toolCallId, parentToolCallId }) => [toolCallId, parentToolCallId]))
  const isInside = (toolCallId: string | undefined) => {
    const seen = new Set<string>()
    for (let id = toolCallId; id !== undefined && !seen.has(id); id = parents.get(id)) {
      if (id === rootToolCallId) return true
      seen.add(id)
    }
    return false
  }
  const filedUnder = new Map(
    [...subagentPermissionsByParent].flatMap(([parent, requests]) => requests.map(({ id }) => [id, parent] as const)),
  )

  const attributed: PermissionRequestEntry[] = []
  const inside = new Set<string>()
  let pendingOutside = 0
  for (const request of entries) {
    if (request.type !== 'permission_request' || request.resolved) continue
    const parent = filedUnder.get(request.id)
    const owner = parent ?? (supersededPermissionIds.has(request.id) ? undefined : ownerOf(request, threads))
    if (!isInside(owner)) {
      pendingOutside += 1
      continue
    }
    inside.add(request.requestId)
    if (parent === undefined) attributed.push(request)
  }
  return { attributed, pendingOutside, inside }
}

function ownerOf({ toolCall }: PermissionRequestEntry, threads: ReadonlyMap<string, string>): string | undefined {
  const thread = readSubagentThreadLink(toolCall)
  return parentToolCallOf(toolCall._meta) ?? (thread && threads.get(thread.threadId))
}
