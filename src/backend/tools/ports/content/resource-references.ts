import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { parseToolId } from '#backend/tools/text/tool-ids.ts'
import { ToolError } from '#backend/tools/tool-error.ts'

/** Finds a resource by its reference: the address of a link, or the typed id of a file, folder, note or worktree. */
export function findResourceByReference(
  records: readonly TaskResourceRecord[],
  reference: string,
): TaskResourceRecord | undefined {
  const text = reference.trim()
  const present = records.filter(({ bindingState }) => bindingState !== 'removing')
  if (/^https?:\/\//i.test(text)) return present.find((record) => record.kind === 'link' && record.url === text)
  try {
    const { kind, raw } = parseToolId(text, ['file', 'folder', 'note', 'worktree'], 'the reference')
    return present.find((record) => record.kind === kind && ownIdOf(record) === raw)
  } catch (err) {
    if (err instanceof ToolError) return undefined
    throw err
  }
}

const ownIdOf = (record: TaskResourceRecord) =>
  'resourceId' in record ? record.resourceId : 'worktreeId' in record ? record.worktreeId : record.id
