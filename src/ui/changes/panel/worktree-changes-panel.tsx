/*
 * Shows the changes of one worktree in a side panel and turns clicks into requests to open the
 * larger changes view. The outer component finds the worktree and its remembered state, and shows
 * a spinner until both are there. The inner one loads the files of the current scope, holds the
 * selection and the mode, and hands them to the sync area and the file list. Whatever is opened
 * leaves through one callback, which gets the worktree, the scope and the selected files.
 */
import { useMemo, useReducer, useRef, useState } from 'react'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import type { DiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import type { DiffViewState, FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import {
  listSelectionReducer,
  type ListSelection,
  type ListSelectionAction,
} from '#ui/foundation/helpers/list-selection.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { WorktreeChangesPanelProps } from '#ui/work/git/changes-views.ts'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import { useScopeFiles } from '../data/scope-files.ts'
import { useTaskChangesWorktrees } from '../data/task-worktrees.ts'
import { SyncArea } from '../sync/sync-area.tsx'
import { resolveSelection, untouchedSection } from '../tree/model/tree-rows.ts'
import { PanelBody } from './changes-sidebar.tsx'
import { useShownCommitForm } from './commit/commit-drafts.ts'
import type { FileListHandle } from './panel-host.ts'
import { readPanelMemory, usePanelMemory } from './panel-memory.ts'
import { createPanelState, type ChangesPanelMode, type ChangesPanelState } from './panel-state.ts'
import { useChangesPanelState } from './panel-states.ts'
import styles from './panel.module.css'

/** The changes of one worktree beside its task, and how its branch stands to its remote and its target. */
export function WorktreeChangesPanel(props: WorktreeChangesPanelProps) {
  const { taskId, worktreeResourceId, title } = props
  const t = useTranslation()
  const worktrees = useTaskChangesWorktrees(taskId)
  // Undefined while the list lacks this id, which ends in the same spinner as a state that isn't
  // there yet.
  const worktree = worktrees.find(({ resourceId }) => resourceId === worktreeResourceId)
  // Not the overlay's: that one begins with what it is asked to show.
  const panelKey = `panel:${worktreeResourceId}`
  // What was remembered under this key wins; without it the panel begins with the uncommitted
  // changes.
  const [state, dispatch] = useChangesPanelState(
    panelKey,
    () => readPanelMemory(panelKey) ?? createPanelState({ kind: 'working' }),
  )
  usePanelMemory(panelKey, state)
  // This return has to stay below all hooks, since React needs them in the same order on each
  // render. Hooks that need a worktree therefore live in `LoadedPanel`.
  if (!worktree || !state) return <LoadingStatus label={t('common.loading')} />
  return (
    <section aria-label={title} className={styles.panel}>
      <LoadedPanel {...props} worktree={worktree} worktrees={worktrees} state={state} dispatch={dispatch} />
    </section>
  )
}

interface LoadedPanelProps extends WorktreeChangesPanelProps {
  worktree: ChangesWorktree
  worktrees: readonly ChangesWorktree[]
  state: ChangesPanelState
  /**
   * Taken from the hook's own return type, so the two can't drift apart.
   */
  dispatch: ReturnType<typeof useChangesPanelState>[1]
}

const nothingSelected: ListSelection<FileKey> = { selection: [], anchor: null }

function LoadedPanel({ taskId, worktree, worktrees, state, dispatch, onOpenChanges }: LoadedPanelProps) {
  const files = useScopeFiles(worktree.path, state.scope)
  // The cast pins the generic reducer to `FileKey`, which `useReducer` can't infer by itself. The
  // reducer keeps the selection as it was made; `shown` below is what the list gets, so a file
  // that drops out of the list isn't removed from the stored selection.
  const [selection, select] = useReducer(
    listSelectionReducer as (
      state: ListSelection<FileKey>,
      action: ListSelectionAction<FileKey>,
    ) => ListSelection<FileKey>,
    nothingSelected,
  )
  const [mode, setMode] = useState<ChangesPanelMode>('changes')
  // The commit form belongs to uncommitted changes, so bringing it up takes both steps: the mode
  // alone would leave the panel on, say, the scope of a commit.
  useShownCommitForm(worktree.resourceId, () => {
    setMode('changes')
    dispatch({ type: 'set-scope', scope: { kind: 'working' } })
  })
  const list = useRef<FileListHandle>(null)
  // Files come and go while an agent writes, and nothing shall happen to those that aren't listed.
  const shown = useMemo(
    () => ({
      ...selection,
      selection:
        selection.selection.length === 0 || state.treeMode === 'all-files'
          ? selection.selection
          : resolveSelection(selection.selection, files.keys),
    }),
    [selection, state.treeMode, files.keys],
  )
  // `more` is spread last, so a caller can replace the defaults. A comment does this with
  // `worktreeResourceId`, since its home may be another worktree than the one shown here.
  const open = (scope: DiffScope, more: Partial<DiffViewState>) =>
    onOpenChanges({ worktreeResourceId: worktree.resourceId, scope, selection: [], ...more })
  return (
    <>
      <SyncArea
        taskId={taskId}
        worktree={worktree}
        onSeeIncoming={() => open({ kind: 'all' }, { incoming: true })}
        onResolve={(path) => open({ kind: 'working' }, { selection: [{ path, section: 'working' }] })}
      />
      <PanelBody
        taskId={taskId}
        worktree={worktree}
        worktrees={worktrees}
        mode={mode}
        onModeChange={setMode}
        state={state}
        dispatch={dispatch}
        files={files}
        selection={shown}
        select={select}
        edits={undefined}
        onOpenComment={({ id, homeKey }) =>
          open({ kind: 'working' }, { worktreeResourceId: homeKey, revealCommentId: id })
        }
        closeView={undefined}
        list={list}
        // Above the files.
        nextStep={null}
        onOpen={(key) =>
          open(state.scope, {
            selection: [key],
            treeMode: state.treeMode,
            ...(key.section === untouchedSection && { view: 'file' }),
          })
        }
      />
    </>
  )
}
