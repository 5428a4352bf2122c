/*
 * Works out where a task's conversations can be held, and shows a conversation from outside in a
 * preview tab. The conversation is looked up by its key among the kept previews: a live one gets
 * the full session workspace, any other the view for stored conversations, from which it can be
 * converted. Meanwhile an effect compares the preview with the task's sessions and passes each
 * pair to `land`, without the person doing anything.
 */
import { useEffect, useMemo } from 'react'
import { PaneToolbar } from '#ui/components/primitives/toolbar/pane-toolbar.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { distinctTaskPlaces } from '#ui/work/tasks/task-places.ts'
import type { ContinueInTaskOptions } from '#ui/tasks/dialogs/external/continue-in-task.ts'
import { useExternalPreviews } from '#ui/tasks/dialogs/external/external-previews.ts'
import { pairPreviewsWithSessions } from '#ui/tasks/dialogs/external/external-target.ts'
import { StoredConversation } from '#ui/tasks/dialogs/external/stored-conversation.tsx'
import type { TaskPage } from '../task-page.ts'
import { SessionWorkspace } from './session-workspace.tsx'
import type { TabContentProps } from './tab-content.tsx'
import styles from './content.module.css'

interface ConversationPlacesOptions extends Pick<TaskPage, 'task'> {
  contents: Pick<TaskPage['contents'], 'resources'>
}

/** Where the task's conversations can be held. */
export function useConversationPlaces({ task, contents }: ConversationPlacesOptions) {
  const { id: taskId, folderPath: taskFolderPath } = task
  const { resources } = contents
  // The result keeps its identity until the task's id, its folder or its resources change. Unread
  // resources count as none, which leaves just the task's folder, if it has one.
  return useMemo<Omit<ContinueInTaskOptions, 'onConverted'>>(
    () => ({
      taskId,
      taskFolderPath,
      folders: [
        ...distinctTaskPlaces(resources ?? []).map(({ path }) => path),
        ...(taskFolderPath === null ? [] : [taskFolderPath]),
      ],
      liveWorktrees: (resources ?? []).flatMap((resource) => {
        // An empty array makes `flatMap` drop the resource, and the early return also narrows
        // `path` to a string for the entry below. A worktree without a path or with `goneAt` set
        // is therefore not offered as live.
        if (resource.kind !== 'worktree' || resource.path === null || resource.goneAt !== null) return []
        const { worktreeId, path, repo } = resource
        return [{ worktreeId, path, repoId: repo.id }]
      }),
    }),
    [taskId, taskFolderPath, resources],
  )
}

/** A conversation that was begun outside of Orvane, until a session of the task holds it. */
export function ExternalContent(props: TabContentProps & { previewId: string; conversationKey: string }) {
  const { page, previewId, conversationKey, active, isNamed, controls } = props
  const t = useTranslation()
  const { task, contents, land, sessionPane, openSession, openAdopted } = page
  const places = useConversationPlaces(page)
  const conversation = useExternalPreviews().get(conversationKey)
  const target = conversation?.target

  // Keeps the newest `land` within reach of the effect without making it a dependency, so a new
  // function on a render doesn't start the pairing again.
  const latest = useLatest(land)
  const { sessions } = contents
  useEffect(() => {
    // Sessions that aren't read yet are undefined. The effect runs again once they are there.
    if (!target || !sessions) return
    // The helper takes a map of previews, so this single one is wrapped in a map of one entry.
    for (const pair of pairPreviewsWithSessions(new Map([[previewId, target]]), sessions)) latest.current(pair)
  }, [latest, previewId, target, sessions])

  // Stands after the hooks, because React needs them to run in the same order on every render. It
  // covers a key that isn't among the kept previews.
  if (!conversation || !target) return null
  if (target.kind === 'live') {
    return (
      <SessionWorkspace
        session={target.session}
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
  // `target` is set again in the copy because narrowing the local constant doesn't narrow
  // `conversation.target` for the type checker.
  const view = (
    <StoredConversation
      conversation={{ ...conversation, target }}
      source={{ ...places, onConverted: (sessionId) => land({ previewId, sessionId }) }}
    />
  )
  if (!isNamed) return view
  return (
    <div className={styles.session}>
      <PaneToolbar aria-label={conversation.title ?? t('continueExternal.untitled')} className={styles.header}>
        <h2 className={styles.name}>{conversation.title ?? t('continueExternal.untitled')}</h2>
        <span className={styles.spacer} />
        {controls}
      </PaneToolbar>
      {view}
    </div>
  )
}
