import type { CommandRunRequest } from '#common/repositories/commands.ts'
import type { ReactNode } from 'react'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import type { SessionPane } from '#ui/session/view/session-pane.ts'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import type { OpenChanges } from '#ui/work/git/changes-views.ts'
import type { TaskContents } from './data/task-contents.ts'
import type { Landing } from './entry/use-landings.ts'
import type { TaskDialog } from './header/use-task-dialogs.tsx'
import type { TaskTabs } from './layout/task-tabs.ts'

/** One task as its page shows it: what it holds, what is open, and what its parts can ask for. */
export interface TaskPage {
  task: TaskSummary
  contents: TaskContents
  tabs: TaskTabs
  sessionPane: SessionPane
  openSession: (session: SessionRecord) => void
  /** A session of the task that has taken a conversation over. */
  openAdopted: (sessionId: string) => void
  /** A preview has become a session of the task. */
  land: (landing: Landing) => void
  openChanges: OpenChanges
  openChangesOf: (worktree: WorktreeResource) => void
  openDialog: (dialog: TaskDialog) => void
  itemActions: ItemActions
  renderTerminal: (
    terminal: ListedTerminal,
    place: { active: boolean; isNamed: boolean; controls: ReactNode },
  ) => ReactNode
}

/** What rows, tabs and panes do with what they name. */
export interface ItemActions {
  sessionMenu: (session: SessionRecord) => readonly MenuSection[]
  archivedSessionMenu: (session: ArchivedSession) => readonly MenuSection[]
  archiveSession: (session: SessionRecord) => void
  /** Asks for the name. */
  renameSession: (session: SessionRecord) => void
  closeTerminal: (terminalId: string) => void
  forceCloseTerminal: (terminalId: string) => void
  openTerminalIn: (worktreeId: string, repoId: string) => void
  /** One of the commands that people keep with a repository. */
  runCommand: (request: CommandRunRequest) => void
  /** In a place of the task, by the id of its resource. */
  startSessionIn: (resourceId: string) => void
}
