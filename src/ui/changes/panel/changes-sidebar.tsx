/*
 * Draws the side panel of a worktree: a header that switches between changes, all files and
 * comments, then the list for that mode, and below the changes either the commit form or a footer
 * that leads to it. ChangesSidebar wraps PanelBody for a viewer that follows the selection, so
 * opening a file does nothing extra there. Scope, filter and tree mode live in the caller's state
 * and change through dispatch, while the commit draft, the kept edits and the list layout are
 * stores outside the component. The host moves the focus and reads the order of files through the
 * list handle.
 */
import { FileDiff, Files, Folder, List, ListTree, MessageSquareText, Search, X } from 'lucide-react'
import {
  useImperativeHandle,
  useRef,
  useSyncExternalStore,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
} from 'react'
import type { StatusAnswer } from '#common/git/status.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { SegmentedControl, type Segment } from '#ui/components/inputs/segmented-control.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { BranchLine } from '../branch-line/branch-line.tsx'
import { countWorkingFiles, useBranchLine } from '../branch-line/branch-line-data.ts'
import { useWorktreeStatus } from '#ui/work/git/worktree-git-state.ts'
import { keptEditsOf } from '../edits/kept-edits.ts'
import { useCommentCounts, useFileComments } from '../review/list/comment-counts.ts'
import { CommentsMode } from '../review/list/comments-mode.tsx'
import type { ChangedFilesTreeHandle } from '../tree/view/changed-files-tree.tsx'
import { changeCommitDraft, commitDraftOf, openCommitForm } from './commit/commit-drafts.ts'
import { commitBlockText } from './commit/commit-failure.ts'
import { CommitActionButton } from './commit/commit-button.tsx'
import { CommitForm } from './commit/commit-form.tsx'
import { findFilesStep } from '../sync/status/next-step.ts'
import { NextStepButton, type NextStepButtonProps } from '../sync/next-step-button.tsx'
import { AllFilesList } from './list/all-files-list.tsx'
import { ChangeList, type FileListProps } from './list/change-list.tsx'
import { listLayout } from './list-layout.ts'
import type { ChangesSidebarProps } from './panel-host.ts'
import type { ChangesPanelMode, ChangesPanelState } from './panel-state.ts'
import styles from './panel.module.css'
import { useWorkingTree } from './staging/use-working-tree.tsx'

interface PanelBodyProps extends ChangesSidebarProps {
  /** Opens a file, by Enter, Space or a plain click. */
  onOpen: (key: FileKey) => void
  /** Draws what stands beside the button that commits. */
  nextStep: ((step: Pick<NextStepButtonProps, 'onMarkResolved'>) => ReactNode) | null
}

/** The list of a viewer that shows whatever is selected. */
export function ChangesSidebar(props: ChangesSidebarProps) {
  const { taskId, worktree, state, dispatch, selection, select } = props
  // Conflicts belong to the uncommitted files, so the scope goes to the working tree first. A
  // selection in the working section would otherwise point to a file that the shown scope doesn't
  // list.
  function showConflict(path: string) {
    if (state.scope.kind !== 'working') dispatch({ type: 'set-scope', scope: { kind: 'working' } })
    select({ type: 'reset', to: { path, section: 'working' } })
  }
  return (
    <PanelBody
      {...props}
      onOpen={() => {}}
      nextStep={(step) => (
        <NextStepButton
          {...step}
          taskId={taskId}
          worktree={worktree}
          shownPaths={selection.selection.map(({ path }) => path)}
          onResolve={showConflict}
        />
      )}
    />
  )
}

/** The files of a worktree: what has changed and is to be committed, and all that there is. */
export function PanelBody(props: PanelBodyProps) {
  const { taskId, worktree, mode, onModeChange, state, dispatch, files, selection, select, edits, list, onOpen } = props
  const { path: worktreePath, resourceId } = worktree
  const t = useTranslation()
  // Empty until the first answer. The footer, the count in the header and the name of the branch
  // each allow for that.
  const status = useWorktreeStatus(worktreePath)
  const { actions, questions } = useWorkingTree(worktreePath, status, edits ?? null)
  // Whether the form is open is part of the draft, stored by worktree and not in this component,
  // so it outlasts a change of mode or a new mount.
  const { isOpen: isCommitting } = usePageValue(commitDraftOf(resourceId))
  const kept = keptEditsOf(worktreePath)
  // The snapshot is a boolean and not the list, so it compares by value. The panel is drawn again
  // when the first unsaved edit appears or the last one goes, not for each change between.
  const hasUnsavedEdits = useSyncExternalStore(kept.subscribe, () => kept.listOpen().length > 0)
  const tree = useRef<ChangedFilesTreeHandle>(null)
  const filterField = useRef<HTMLInputElement>(null)
  const commitButton = useRef<HTMLButtonElement>(null)
  const shownMode = modeOf(mode, state)
  const { commits } = useBranchLine(worktreePath)
  const { comments, notes } = useFileComments({ taskId, worktree, scope: state.scope, commits, status })

  // Each function goes through the tree's ref, which is empty in the comments mode. They answer
  // false or an empty list then, and the host takes that as a sign to focus something else or use
  // its own order.
  useImperativeHandle(list, () => ({
    revealPath: (path, options) => tree.current?.revealPath(path, options) ?? false,
    focus: () => tree.current?.focus() ?? false,
    focusFilter() {
      // The field exists only while the search is open, so the focus waits a frame for it to be
      // drawn.
      dispatch({ type: 'set-search-open', open: true })
      requestAnimationFrame(() => filterField.current?.focus())
    },
    order: () => tree.current?.order() ?? [],
  }))

  // The choice is kept in two places: the host knows whether comments are shown, the panel state
  // which list of files. Going to the comments leaves the tree mode alone, so the state still says
  // which list was last in use.
  function changeMode(next: ChangesPanelMode) {
    if (next !== 'comments') {
      dispatch({ type: 'set-tree-mode', treeMode: next === 'files' ? 'all-files' : 'changed' })
    }
    onModeChange(next)
  }
  function startCommit() {
    // The staged files are among the uncommitted ones.
    if (state.scope.kind !== 'working') dispatch({ type: 'set-scope', scope: { kind: 'working' } })
    // The form is opened by the worktree's id, the same that the draft above is read by.
    openCommitForm(resourceId)
  }

  // The button that opens the form isn't drawn while the form is, so its ref is filled only after
  // the next render. Hence the wait for a frame. The focus is moved only if it was lost with the
  // form, not if the person has put it elsewhere.
  function closeCommit() {
    changeCommitDraft(resourceId, { isOpen: false })
    requestAnimationFrame(() => {
      // The files in the list may go with the commit.
      if (isFocusLost()) commitButton.current?.focus()
    })
  }

  // Committed changes can't be staged or discarded, so the list gets no actions in that scope.
  const hasWorkingTree = state.scope.kind !== 'commits'
  // On a detached head the first seven characters of the commit stand in for a branch: 3f9a1c2b7d
  // becomes 3f9a1c2. Until the status is known, the branch recorded with the worktree is used, and
  // an empty text if there is none.
  const branch = status?.detached ? (status.head?.slice(0, 7) ?? '') : (status?.branch ?? worktree.branch ?? '')
  // Both lists of files get the same props, with the same ref. As only one of them is drawn at a
  // time, the handle above works for either.
  const listProps: FileListProps = {
    ref: tree,
    worktreePath,
    storeKey: resourceId,
    files,
    status,
    filter: state.filter,
    onClearFilter: () => dispatch({ type: 'set-filter', filter: '' }),
    selection: selection.selection,
    select,
    onOpen,
    comments,
    notes,
  }
  // Comments need a task, so without one that mode falls through to the list of changes. The
  // footer waits for the status, as the next step and the obstacle are worked out from it, while
  // an open form is drawn without it. Marking a conflict as resolved is staging its file, and it
  // is withheld with null while edits are unsaved, since staging would take the file as it is on
  // disk.
  return (
    <div className={styles.panel}>
      <PanelHeader
        taskId={taskId}
        mode={shownMode}
        changedCount={status && countWorkingFiles(status)}
        onModeChange={changeMode}
        isSearching={state.searchOpen}
        onSearch={(open) => dispatch({ type: 'set-search-open', open })}
      />
      {state.searchOpen && shownMode !== 'comments' && (
        <FilterField
          ref={filterField}
          value={state.filter}
          onChange={(filter) => dispatch({ type: 'set-filter', filter })}
          onDone={() => tree.current?.focus()}
          onClose={() => {
            // The field that has the focus goes away with this, so the list gets it a frame later.
            dispatch({ type: 'set-search-open', open: false })
            requestAnimationFrame(() => tree.current?.focus())
          }}
        />
      )}
      {shownMode === 'comments' && taskId !== null ? (
        <CommentsMode
          taskId={taskId}
          worktree={worktree}
          worktrees={props.worktrees}
          onOpenComment={props.onOpenComment}
          closeView={props.closeView}
        />
      ) : shownMode === 'files' ? (
        <AllFilesList {...listProps} />
      ) : (
        <>
          <div className={styles.line}>
            <BranchLine
              worktreePath={worktreePath}
              scope={state.scope}
              runAnchor={state.runAnchor}
              pinned={state.isPinned}
              onScope={(scope, runAnchor) => dispatch({ type: 'set-scope', scope, runAnchor })}
            />
          </div>
          <ChangeList {...listProps} actions={hasWorkingTree ? actions : null} />
          {isCommitting ? (
            <CommitForm
              taskId={taskId}
              worktree={worktree}
              branch={branch}
              status={status}
              actions={actions}
              hasUnsavedEdits={hasUnsavedEdits}
              onClose={closeCommit}
            />
          ) : (
            status && (
              <footer className={styles.footer}>
                {props.nextStep?.({ onMarkResolved: hasUnsavedEdits ? null : (path) => actions.onToggleStage([path]) })}
                <CommitActionButton
                  ref={commitButton}
                  branch={branch}
                  isNext={findFilesStep(status) === 'commit'}
                  obstacle={findCommitObstacle(t, status)}
                  onClick={startCommit}
                />
              </footer>
            )
          )}
        </>
      )}
      {questions}
    </div>
  )
}

/** What keeps a commit from being made or amended, before anybody writes a message for it. */
function findCommitObstacle(t: Translator, status: StatusAnswer): string | null {
  // The first reason wins. During a merge with open conflicts the conflicts are named, as they are
  // what can be acted on, and the merge itself only when they are gone. With no files left, a
  // commit ahead of the base can still be amended, so the obstacle appears only at exactly 0. If
  // the number isn't known, nothing is held back.
  const { operation, aheadOfBase } = status
  const step = findFilesStep(status)
  if (step === 'resolve') return commitBlockText(t, { reason: 'conflicts' })
  if (operation) return commitBlockText(t, { reason: 'operation', operation })
  return step === null && aheadOfBase === 0 ? t('changesOverlay.treeEmptyWorking') : null
}

/**
 * The host's mode decides only about the comments. For the rest the tree mode does: with "files"
 * from the host but "changed" in the state, the changes are shown.
 */
const modeOf = (mode: ChangesPanelMode, { treeMode }: ChangesPanelState): ChangesPanelMode =>
  mode === 'comments' ? mode : treeMode === 'all-files' ? 'files' : 'changes'

interface PanelHeaderProps {
  taskId: string | null
  mode: ChangesPanelMode
  /** Absent until it is known. */
  changedCount: number | undefined
  onModeChange: (mode: ChangesPanelMode) => void
  isSearching: boolean
  onSearch: (isOpen: boolean) => void
}

/**
 * Draws the switch of modes and the tools that fit the shown one. The filter is offered for both
 * lists of files, the choice between tree and flat list for the changes alone. That layout comes
 * from a shared store, so it isn't passed in or reported to the caller.
 */
function PanelHeader({ taskId, mode, changedCount, onModeChange, isSearching, onSearch }: PanelHeaderProps) {
  const t = useTranslation()
  const layout = usePageValue(listLayout)
  const isFlat = layout === 'flat'
  const icon = (Icon: typeof Files): ReactNode => <Icon aria-hidden className={iconClass()} />
  const name = (text: string): ReactNode => <span className={styles.modeName}>{text}</span>
  const { open, unread } = useCommentCounts(taskId)
  // The short form shows a bare number where there is one to show. 12 changed files give "12", but
  // 0 and a count not yet known give the name of the mode. The label differs: it does state a
  // count of 0.
  const options: Segment<ChangesPanelMode>[] = [
    {
      value: 'changes',
      label:
        changedCount === undefined
          ? t('changesOverlay.modeChanges')
          : t('changesOverlay.modeChangesCount', { count: changedCount }),
      title: t('changesOverlay.modeChanges'),
      icon: icon(FileDiff),
      short: changedCount ? changedCount.toLocaleString(t.locale) : name(t('changesOverlay.modeChanges')),
    },
    {
      value: 'files',
      label: t('changesOverlay.modeFiles'),
      title: t('changesOverlay.modeFiles'),
      icon: icon(Folder),
      short: name(t('changesOverlay.modeFiles')),
    },
  ]
  // Comments belong to a task, so this mode is left out without one. With 3 open and 1 unread the
  // short form is "3" and a dot. With none open but 1 unread it is "0" and the dot, so that
  // something unread still shows. The dot is hidden from screen readers, which get the unread
  // count from the label.
  if (taskId !== null) {
    options.push({
      value: 'comments',
      label:
        unread > 0
          ? t('changesOverlay.modeCommentsCountUnread', { count: open, unread })
          : open > 0
            ? t('changesOverlay.modeCommentsCount', { count: open })
            : t('changesOverlay.modeComments'),
      title: t('changesOverlay.modeComments'),
      icon: icon(MessageSquareText),
      short:
        open > 0 || unread > 0 ? (
          <>
            {open.toLocaleString(t.locale)}
            {unread > 0 && <StatusDot aria-hidden size="sm" tone="unread" />}
          </>
        ) : (
          name(t('changesOverlay.modeComments'))
        ),
    })
  }
  return (
    <header className={styles.header}>
      <SegmentedControl aria-label={t('git.changes')} value={mode} options={options} onChange={onModeChange} />
      <span className={styles.tools}>
        {mode !== 'comments' && (
          <IconButton
            size="xs"
            label={t('changesOverlay.filterPlaceholder')}
            aria-pressed={isSearching}
            onClick={() => onSearch(!isSearching)}
          >
            <Search />
          </IconButton>
        )}
        {mode === 'changes' && (
          <IconButton
            size="xs"
            label={t(isFlat ? 'changesOverlay.viewAsTree' : 'changesOverlay.viewAsList')}
            onClick={() => listLayout.update((stored) => (stored === 'flat' ? 'tree' : 'flat'))}
          >
            {isFlat ? <ListTree /> : <List />}
          </IconButton>
        )}
      </span>
    </header>
  )
}

interface FilterFieldProps {
  ref: RefObject<HTMLInputElement | null>
  value: string
  /**
   * Gets the whole new text, and an empty one when the filter is cleared.
   */
  onChange: (value: string) => void
  /** Leads to what was found. */
  onDone: () => void
  onClose: () => void
}

/**
 * Takes the focus on mounting only when it is empty. A filter that is still set, for instance
 * after a visit to the comments, brings the field back without pulling the focus into it.
 */
function FilterField({ ref, value, onChange, onDone, onClose }: FilterFieldProps) {
  const t = useTranslation()
  return (
    <div className={styles.filter}>
      <Input
        ref={ref}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- it shows because somebody wants to type into it
        autoFocus={value === ''}
        size="xs"
        aria-label={t('changesOverlay.filterPlaceholder')}
        placeholder={t('changesOverlay.filterPlaceholder')}
        value={value}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={(event: KeyboardEvent) => {
          // While an input method is composing, Enter and Escape belong to its suggestions. Acting
          // on them here would leave or clear the field in the middle of a word.
          if (event.nativeEvent.isComposing) return
          // Both keys lead into the list below. Their default is prevented so that they don't act
          // on the field as well.
          if (event.key === 'Enter' || event.key === 'ArrowDown') {
            event.preventDefault()
            return onDone()
          }
          if (event.key !== 'Escape') return
          event.preventDefault()
          // Handlers further out mustn't see this Escape, or one press could clear the filter and
          // leave something around it too.
          event.stopPropagation()
          // Escape works in two steps: with "cart" in the field the first press empties it and the
          // second closes it. A field with nothing but spaces counts as empty and closes at once.
          if (value.trim() === '') onClose()
          else onChange('')
        }}
      />
      {value !== '' && (
        <IconButton size="xs" label={t('changesOverlay.filterClear')} onClick={() => onChange('')}>
          <X />
        </IconButton>
      )}
    </div>
  )
}
