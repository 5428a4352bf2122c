import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { noteHeadingText } from './note-heading.ts'

/** What an `orvane:` link leads to. */
export type LinkTarget =
  | { kind: 'task'; task: Pick<TaskSummary, 'name' | 'status'> | undefined }
  | {
      kind: 'session'
      session: Pick<SessionRecord, 'label'> | undefined
      /** The session itself was archived, not only its task. */
      archived?: boolean
      taskStatus: TaskSummary['status'] | undefined
    }
  | {
      kind: 'note'
      note: { title: string | null; content: string } | undefined
      /** The name to show for a note without a title. */
      untitled: string
      /** The slug of the heading that the link leads to. */
      section?: string | undefined
    }

export interface LinkName {
  name: string
  archived: boolean
}

/** Undefined for a target that is unknown or has no name. */
export function linkTargetName(target: LinkTarget): LinkName | undefined {
  if (target.kind === 'task') return named(target.task?.name, target.task?.status === 'archived')
  if (target.kind === 'session') {
    const { session, archived = false, taskStatus } = target
    return named(session?.label, archived || taskStatus === 'archived')
  }
  const { note, untitled, section } = target
  if (!note) return undefined
  const title = note.title?.trim() || untitled
  const heading = section && noteHeadingText(note.content, section)
  return { name: heading ? `${title} › ${heading}` : title, archived: false }
}

function named(text: string | undefined, archived: boolean): LinkName | undefined {
  const name = text?.trim()
  return name ? { name, archived } : undefined
}
