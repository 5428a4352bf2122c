/*
 * Chooses what a tab shows by the kind of its selection, and looks the thing up in the page's
 * contents on each render. Previews take one more step, in which their id is parsed to tell
 * drafts, archived sessions and external conversations apart. Sessions and archived ones both end
 * in `SessionWorkspace`, the latter after being turned into a session record. Opening and adopting
 * sessions is left to the functions of `page`.
 */
import { useQuery } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { WorktreeSwitcher } from '#ui/changes/worktrees/switcher/worktree-switcher.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { recordOfArchived } from '#ui/session/resume/archived-session.tsx'
import { LinkDetail } from '#ui/tasks/resources/links/link-detail.tsx'
import { ResourceDetail } from '#ui/tasks/resources/resource-detail.tsx'
import { parsePreviewId } from '#ui/work/tasks/preview-ids.ts'
import type { TaskSelection } from '#ui/work/tasks/selection.ts'
import type { TaskPage } from '../task-page.ts'
import { DraftContent } from './draft-content.tsx'
import { ExternalContent } from './external-content.tsx'
import { SessionWorkspace } from './session-workspace.tsx'

/**
 * The panels below get these props by spreading and, next to them, the id that was read from the
 * selection.
 */
export interface TabContentProps {
  page: TaskPage
  selection: TaskSelection
  /** The tab is the one in which the person works. */
  active: boolean
  /** No tab above names what is shown. */
  isNamed: boolean
  /** For the end of the content's own header. */
  controls?: ReactNode
}

/** What a tab shows. Nothing for something that is gone. */
export function TabContent(props: TabContentProps) {
  const t = useTranslation()
  const { page, selection, active, isNamed, controls } = props
  const { task, contents } = page
  // Terminals may default to an empty list, since a missing one shows nothing either way.
  // `resources` has to stay undefined while unread, so that loading can be told from gone.
  const { resources, terminals = [] } = contents
  switch (selection.kind) {
    case 'session':
      return <SessionTabPanel {...props} sessionId={selection.sessionId} />
    case 'session-preview':
      return <PreviewContent {...props} previewId={selection.previewId} />
    case 'terminal': {
      const terminal = terminals.find(({ id }) => id === selection.terminalId)
      return terminal ? page.renderTerminal(terminal, { active, isNamed, controls }) : null
    }
    case 'resource':
      // With an unread list taken as empty, the worktree would be reported as gone before the task
      // has answered. A list that really is empty passes, because an empty array is truthy.
      if (!resources) return <LoadingStatus label={t('common.loading')} />
      // The switcher is given all worktrees of the task, including those with `goneAt` set. A pick
      // opens in a `preview` tab and takes the focus.
      return (
        <ResourceDetail
          taskId={task.id}
          selection={selection}
          resources={resources}
          onOpenChanges={page.openChanges}
          noteTitle={isNamed ? 'row' : 'on-rename'}
          titleRow={{ trailing: controls }}
          worktreeSwitcher={
            <WorktreeSwitcher
              taskId={task.id}
              worktrees={resources.filter((resource) => resource.kind === 'worktree')}
              displayedId={selection.resourceId}
              onPick={({ id }) => page.tabs.open({ kind: 'resource', resourceId: id }, 'preview', { focus: true })}
            />
          }
        />
      )
    // Needs no lookup and no loading state here, since the selection itself carries the URL.
    case 'branch-pr':
      return <LinkDetail taskId={task.id} url={selection.url} titleRow={{ trailing: controls }} />
  }
}

function SessionTabPanel({ page, sessionId, active, isNamed, controls }: TabContentProps & { sessionId: string }) {
  const { task, contents, sessionPane, openSession, openAdopted } = page
  // Unread sessions and an unknown id end alike, with nothing shown. The panel appears on the
  // render in which the session is first listed.
  const session = contents.sessions?.find(({ id }) => id === sessionId)
  if (!session) return null
  return (
    <SessionWorkspace
      session={session}
      taskId={task.id}
      active={active}
      isNamed={isNamed}
      placeName={placeNameOf(session.worktreeId, contents.resources)}
      controls={controls}
      pane={sessionPane}
      onOpenSession={openSession}
      onAdopted={openAdopted}
    />
  )
}

/**
 * Compares the `worktreeId` that the session was given, not the `id` of the resource, which is
 * what selections use. The result is undefined while the resources are unread, when no worktree
 * matches or when the match has no branch, and the header then leaves the place out. A worktree
 * that is gone but still listed keeps giving its branch.
 */
function placeNameOf(worktreeId: string, resources: TaskPage['contents']['resources']): string | undefined {
  // Written as a type guard so that `find` returns a `WorktreeResource`, on which `branch` can be
  // read.
  const isPlace = (resource: NonNullable<typeof resources>[number]): resource is WorktreeResource =>
    resource.kind === 'worktree' && resource.worktreeId === worktreeId
  return resources?.find(isPlace)?.branch ?? undefined
}

function PreviewContent(props: TabContentProps & { previewId: string }) {
  const target = parsePreviewId(props.previewId)
  // An id that yields no target makes `target?.kind` undefined, which the first case catches. In
  // the cases after it the type checker knows that `target` is there.
  switch (target?.kind) {
    case undefined:
      return null
    case 'draft':
      return <DraftContent {...props} draftId={target.draftId ?? ''} />
    case 'archived':
      return <ArchivedContent {...props} sessionId={target.sessionId} />
    case 'external':
      return <ExternalContent {...props} conversationKey={target.conversationKey} />
  }
}

/**
 * Turns the archived entry into a session record so that the same workspace can show it. No
 * `placeName` is passed, so the header shows no branch.
 */
function ArchivedContent({ page, sessionId, active, isNamed, controls }: TabContentProps & { sessionId: string }) {
  const { task, contents, sessionPane, openSession, openAdopted } = page
  // Read only for the agent's name. The panel doesn't wait for it and renders again once the
  // answer is there.
  const { data: agents } = useQuery(agentsQuery(useBackendClient()))
  const archived = contents.archivedSessions?.find((each) => each.sessionId === sessionId)
  if (!archived) return null
  const agentName = agents?.find(({ id }) => id === archived.adapterId)?.name ?? ''
  return (
    <SessionWorkspace
      session={recordOfArchived(archived, agentName)}
      taskId={task.id}
      active={active}
      isNamed={isNamed}
      controls={controls}
      pane={sessionPane}
      onOpenSession={openSession}
      onAdopted={openAdopted}
    />
  )
}
