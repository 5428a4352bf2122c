/*
 * Turns a selection and its content into the definition of a tab, by looking up the selected thing
 * in the lists read for the task. The hook gathers the translator, the external previews and the
 * lists at each render, and hands back a function that closes over them. Most kinds go through one
 * helper that drops the tab when no name was found. Previews go through a second lookup and get
 * their chrome from the session workspace.
 */
import type { ReactNode } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { terminalName } from '#common/terminal/calls.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionPreviewTabChrome, type SessionPreview } from '#ui/session/workspace/strips/session-preview-tab.tsx'
import type { TabDefinition } from '#ui/session/workspace/strips/tab-definition.ts'
import { TabLabel } from '#ui/session/workspace/strips/tab-labels.tsx'
import { draftTabMenu } from '#ui/session/workspace/strips/tab-menus.tsx'
import { useExternalPreviews } from '#ui/tasks/dialogs/external/external-previews.ts'
import type { TaskContents } from '../data/task-contents.ts'
import { parsePreviewId } from '#ui/work/tasks/preview-ids.ts'
import { railItemLabel } from '../rail/rail-sections.ts'
import { SessionStatusDot } from '../rail/session-status-dot.tsx'
import { selectionKey, type TaskSelection } from '#ui/work/tasks/selection.ts'
import styles from './content.module.css'

type Definer = (selection: TaskSelection, content: ReactNode) => TabDefinition | undefined

/**
 * How tabs name what they show. Nothing for something that the task no longer has, or that is not read yet. `onDiscard`
 * gets the key of a draft's tab, and asks before a text is lost.
 */
export function useTabDefinitions(contents: TaskContents, onDiscard: (tabKey: string) => void): Definer {
  const t = useTranslation()
  const externals = useExternalPreviews()
  const { sessions = [], archivedSessions = [], terminals = [], resources = [] } = contents

  // Resolves a preview to what its chrome needs. `id` is the tab's key and is passed through,
  // while `previewId` is parsed to find the target.
  function previewOf(previewId: string, id: string): SessionPreview | undefined {
    const target = parsePreviewId(previewId)
    if (target?.kind === 'draft') {
      const draftKey = keyOf({ taskId: target.taskId, draftId: target.draftId ?? '' })
      return { id, label: t('taskDetail.session.new'), draftKey }
    }
    if (target?.kind === 'external') {
      // Undefined when no such conversation is kept, which leaves the tab undefined too. A kept
      // one without a title gets the translated fallback.
      const external = externals.get(target.conversationKey)
      return external && { id, label: external.title ?? t('continueExternal.untitled') }
    }
    // False when the target is missing or of another kind, undefined when the session is not
    // listed; both end in undefined below.
    const archived =
      target?.kind === 'archived' && archivedSessions.find(({ sessionId }) => sessionId === target.sessionId)
    return archived ? { id, label: archived.label } : undefined
  }

  return (selection, content) => {
    const id = selectionKey(selection)
    // The default label is built before the name is checked, hence the `?? ''`. Only an undefined
    // name drops the tab; an empty one keeps it.
    const define = (name: string | undefined, label: ReactNode = <TabLabel label={name ?? ''} />) =>
      name === undefined ? undefined : { id, name, chrome: { label }, content }
    switch (selection.kind) {
      case 'session': {
        const session = sessions.find((each) => each.id === selection.sessionId)
        const label = session && (
          <span className={styles.tabLabel}>
            <SessionStatusDot session={session} />
            <TabLabel label={session.label} />
          </span>
        )
        return define(session?.label, label)
      }
      case 'terminal': {
        const terminal = terminals.find((each) => each.id === selection.terminalId)
        return define(terminal && terminalName(terminal))
      }
      case 'resource': {
        const resource = resources.find((each) => each.id === selection.resourceId)
        return define(resource && resourceTabName(t, resource, resources))
      }
      case 'branch-pr':
        // Cuts only a leading http or https scheme. No list is asked, so this tab is defined
        // whatever was read.
        return define(selection.url.replace(/^https?:\/\//, ''))
      case 'session-preview': {
        const preview = previewOf(selection.previewId, id)
        const draftMenu = draftTabMenu(t, () => onDiscard(id))
        return preview && sessionPreviewTabChrome(preview, { t, closable: true, draftMenu, content })
      }
    }
  }
}

/** Names a resource's tab. Where two worktrees have branches of one name, each names its repository too. */
function resourceTabName(t: Translator, resource: TaskResourceRecord, all: readonly TaskResourceRecord[]): string {
  const nameOf = (each: TaskResourceRecord) =>
    railItemLabel(t, { selection: { kind: 'resource', id: each.id }, resource: each }, () => undefined)
  const name = nameOf(resource)
  if (resource.kind !== 'worktree') return name
  // The resource itself is left out by its id, or it would be its own namesake. With two worktrees
  // named `main`, in `shop` and `docs`, the first becomes `main · shop`.
  const hasNamesake = all.some((each) => each.kind === 'worktree' && each.id !== resource.id && nameOf(each) === name)
  return hasNamesake ? `${name} · ${resource.repo.name}` : name
}
