/*
 * Shows one view of the repositories settings at a time: the list, a form or the details of one
 * thing. The current view and the way to another come from `useRepositoriesView`, and the views
 * outside the list get an `onBack` that leads to it. On that return, an effect gives the focus
 * back to the control that had opened the view.
 */
import { useEffect, useRef } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AddRepositoryView } from './add/add-repository-view.tsx'
import { FolderDetails } from './card/folder-details.tsx'
import { RepoDetails } from './card/repo-details.tsx'
import { CleanUpView } from './cleanup/clean-up-view.tsx'
import { RepositoriesHome } from './list/repositories-home.tsx'
import { useRepositoriesView, type RepositoriesView } from './page-view.ts'
import { NewProject, ProjectDetails } from './projects/project-details.tsx'

/** Names the control that opened a view, which has the focus again when the person comes back. */
const openerOf = (view: RepositoriesView): string => ('id' in view ? `${view.kind} ${view.id}` : view.kind)

export default function RepositoriesSettingsPage() {
  const t = useTranslation()
  const { view, open } = useRepositoriesView()
  const opener = openerOf(view)
  // Starts with the current view, so opening the page on the list moves no focus.
  const last = useRef(opener)
  useEffect(() => {
    // The ref is brought up to date before the early return, so that it holds the latest view also
    // after a move between two details.
    const left = last.current
    last.current = opener
    if (opener !== 'list' || left === 'list') return
    const find = (name: string) => document.querySelector<HTMLElement>(`[data-opens="${CSS.escape(name)}"]`)
    // The opener may be gone, for instance when its repository is no longer listed. The focus then
    // goes to the control for 'add', or to that for 'new-project' after a project's details.
    const other = left.startsWith('project') ? 'new-project' : 'add'
    ;(find(left) ?? find(other))?.focus()
  }, [opener])

  const toList = { onBack: () => open({ kind: 'list' }) }
  switch (view.kind) {
    case 'list':
      return <RepositoriesHome open={open} />
    case 'add':
      return (
        <AddRepositoryView
          {...toList}
          onAdded={(id) => open(id ? { kind: 'repo', id } : { kind: 'list' }, { replace: true })}
        />
      )
    case 'clean-up':
      return <CleanUpView {...toList} title={t('settings.worktrees.title')} />
    case 'repo':
      // The key makes React start afresh for another repository instead of carrying over the state
      // of the last one.
      return <RepoDetails key={view.id} {...toList} repoId={view.id} focusCommand={view.commandId} />
    case 'folder':
      return <FolderDetails key={view.id} {...toList} resourceId={view.id} />
    case 'new-project':
      return <NewProject {...toList} onCreated={(id) => open({ kind: 'project', id }, { replace: true })} />
    case 'project':
      return <ProjectDetails key={view.id} {...toList} projectId={view.id} />
  }
}
