import { shownPath } from '#backend/agents/adapters/shared/shown-path.ts'
import { toolDisplayTitle } from '#common/agents/tool-title.ts'
import type { ToolCallUpdate, ToolKind } from '#common/session/acp.ts'
import type { ChatSession } from '../state.ts'

const fileKinds: ReadonlySet<unknown> = new Set(['read', 'edit', 'delete', 'move'] satisfies ToolKind[])

/** Changes the title of a call where a better one is known: a person may have to decide by the title alone. */
export function nameToolCall({ initializedAdapter, worktreePath }: ChatSession, call: Partial<ToolCallUpdate>): void {
  const title = initializedAdapter.toolCallTitle?.(call, worktreePath) ?? titleOfFiles(call, worktreePath)
  if (title) call.title = title
}

/**
 * A shorter title for a call on files. Some agents title it with nothing but the file's whole path, or write that into
 * the title.
 */
function titleOfFiles({ title, kind, locations }: Partial<ToolCallUpdate>, worktreePath: string): string | undefined {
  if (!title || !fileKinds.has(kind)) return undefined
  const paths = (locations ?? []).map(({ path }) => path)
  if (paths.includes(title)) return `${toolDisplayTitle(undefined, kind)} ${shownPath(title, worktreePath)}`
  return title.replaceAll(`${worktreePath}/`, '').replaceAll(`${worktreePath}\\`, '')
}
