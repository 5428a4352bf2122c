/*
 * Works out what can be done with a row of changes, as buttons for its toolbar and as sections for
 * its menu. Both ask `actions` for the stage state of a path, choose labels, icons and disabled
 * states by it, and hand paths back to its callbacks. The toolbar's buttons look their paths up
 * again through `latestActions` when clicked, while the menu acts on those it was built with.
 * Without `actions`, nothing that stages, discards or deletes is offered.
 */
import { Check, Copy, ExternalLink, Eye, EyeOff, FileCheck, Minus, Plus, RotateCw, Trash2, Undo2 } from 'lucide-react'
import type { RefObject } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import { joinPath, separatorOf } from '#ui/components/directory-picker/picker-paths.ts'
import { entriesOf, type MenuEntry, type MenuSection } from '#ui/work/menus/menu-section.ts'
import type { UntrackedFolderRecord } from '#ui/changes/tree/model/build-tree.ts'
import type { RowTarget } from '#ui/changes/tree/view/tree-file.ts'
import type { RowStageState } from '../staging/staging-model.ts'
import type { WorkingTreeActions } from '../working-tree-actions.ts'
import { listKeyText } from './list-keys.ts'
import type { OpenInAction } from './open-in-action.ts'
import type { RowAction } from './row-toolbar.tsx'

interface RowContext {
  t: Translator
  /** Null where nothing can be staged: among all files, and in a commit. */
  actions: WorkingTreeActions | null
  openInAction: ((path: string) => OpenInAction) | null
}

interface RowActionContext extends RowContext {
  /** A row that looks the same isn't drawn again, while the files below its folder may be others by now. */
  latestActions: Readonly<RefObject<WorkingTreeActions | null>>
}

/**
 * The path of a folder can end in a slash, which labels and joined paths do without: `src/ui/`
 * becomes `src/ui`, and a file's path stays as it is.
 */
const withoutSlash = (path: string) => path.replace(/\/$/, '')

/** As its system writes it: some dialogs and commands of Windows refuse a path with slashes. */
const wholePath = (worktreePath: string, path: string) =>
  joinPath(worktreePath, withoutSlash(path).replaceAll('/', separatorOf(worktreePath)))

/**
 * Stands in for a real state where nothing can be staged. Having no paths, it leaves the stageable
 * list empty, and the rest of `rowMenu` needs no case of its own.
 */
const nothingStaged: RowStageState = { paths: [], checked: false, partly: false, busy: false }

/**
 * Gives opening first, then staging or marking as resolved, then discarding. Labels and icons are
 * settled while drawing, the paths only on a click.
 */
export function rowActions(
  { path, kind }: RowTarget,
  { t, actions, latestActions, openInAction }: RowActionContext,
): RowAction[] {
  const name = withoutSlash(path)
  const isFile = kind === 'file'
  const target = openInAction?.(name)
  const open = target && {
    id: 'open',
    label: target.label,
    ariaLabel: target.label,
    icon: ExternalLink,
    run: target.run,
  }
  const list: RowAction[] = open ? [open] : []
  if (!actions) return list

  const { paths, checked, busy } = actions.stageStateOf(path)
  // It has no changes that could be staged, and a lone button to open it would only look like it.
  if (paths.length === 0) return []
  // Both variants below share this id. The toolbar uses it as key and to remember the focus, so
  // the button keeps the focus when a conflicted file turns into an ordinary one.
  const index = { id: 'index', busy, hint: busy ? t('changesOverlay.stagingBusy') : listKeyText(t, 'toggleStage') }
  // Staging may be gone by the time of the click; then there are no paths, and the optional calls
  // do nothing.
  const pathsNow = () => latestActions.current?.stageStateOf(path).paths ?? []
  const toggle = () => latestActions.current?.onToggleStage(pathsNow())
  // Meant for files alone: a folder with conflicts below it keeps its ordinary stage button.
  if (isFile && actions.staging.conflicted.has(path)) {
    list.push({
      ...index,
      label: t('changesOverlay.markResolved'),
      ariaLabel: t('changesOverlay.markPathResolved', { path }),
      icon: Check,
      run: toggle,
    })
  } else {
    // 'mixed' still offers to stage; only a row that is staged completely offers the way back.
    const stages = checked !== true
    list.push({
      ...index,
      label: t(
        isFile ? (stages ? 'git.stageFile' : 'git.unstageFile') : stages ? 'git.stageFolder' : 'git.unstageFolder',
      ),
      ariaLabel: isFile
        ? t(stages ? 'changesOverlay.stagePath' : 'changesOverlay.unstagePath', { path })
        : t(stages ? 'changesOverlay.stageFolder' : 'changesOverlay.unstageFolder', { folder: name }),
      icon: stages ? Plus : Minus,
      run: toggle,
    })
  }
  // One conflicted file is enough to block discarding a folder of any size, because the folder's
  // paths are discarded in a single call.
  const isConflicted = paths.some((each) => actions.staging.conflicted.has(each))
  list.push({
    id: 'discard',
    disabled: isConflicted,
    hint: isConflicted ? t('changesOverlay.discardNeedsResolve') : listKeyText(t, 'discard'),
    label: t(isFile ? 'changesOverlay.discardChanges' : 'changesOverlay.discardFolder'),
    ariaLabel: isFile
      ? t('changesOverlay.discardPathChanges', { path })
      : t('changesOverlay.discardFolderChanges', { folder: name }),
    icon: Undo2,
    busy,
    run: () => latestActions.current?.onDiscard(pathsNow(), isFile ? {} : { folder: name }),
  })
  return list
}

interface FolderVisibility {
  show: (paths: readonly string[]) => void
  hide: (path: string) => void
}

/** Shows or hides the files of a folder that git only counts. */
export function untrackedFolderEntries(
  t: Translator,
  { path, isShown, state }: UntrackedFolderRecord,
  { show, hide }: FolderVisibility,
): MenuEntry[] {
  const entry = (id: string, label: string, icon: typeof Eye, onSelect: () => void): MenuEntry => ({
    id,
    type: 'action',
    label,
    icon,
    onSelect,
  })
  const hiding = entry('hide', t('changesOverlay.untrackedFolder.hide'), EyeOff, () => hide(path))
  // A hidden folder offers just to be shown, whatever its state. A shown one can be hidden, and
  // after a failed read also tried again, which is the same `show` call once more.
  if (!isShown) return [entry('show', t('changesOverlay.untrackedFolder.show'), Eye, () => show([path]))]
  if (state !== 'failed') return [hiding]
  return [entry('retry', t('changesOverlay.untrackedFolder.retryAction'), RotateCw, () => show([path])), hiding]
}

interface MenuContext extends RowContext, FolderVisibility {
  worktreePath: string
  /** With the row, when that is one of them. */
  selected: readonly string[]
}

/** The menu of a row; of all selected files, when the row is one of them. */
export function rowMenu(target: RowTarget, context: MenuContext): readonly MenuSection[] {
  const { t, actions, openInAction, worktreePath, selected } = context
  const { path, kind } = target
  const name = withoutSlash(path)
  // The selection counts only when the row belongs to it. With a and b selected, the menu of a
  // acts on both, while the menu of c acts on c alone.
  const paths = selected.length > 1 && selected.includes(path) ? selected : [path]
  const isMany = paths.length > 1
  const opening = isMany ? undefined : openInAction?.(name)
  const untracked = kind === 'folder' ? target.node.untracked : undefined
  const states = actions ? paths.map((each) => actions.stageStateOf(each)) : [nothingStaged]
  // Rows can cover the same file, and the Set keeps it once, so that labels count right: [a, b]
  // and [b] make 2.
  const stageable = [...new Set(states.flatMap((state) => state.paths))]
  const conflicted = actions ? stageable.filter((each) => actions.staging.conflicted.has(each)) : []
  // Rows without anything to stage are passed over, as they would otherwise keep the rest from
  // counting as staged. The check of the length is needed because `every` would be true for
  // nothing but such rows.
  const isStaged =
    stageable.length > 0 && states.every(({ checked, paths: own }) => own.length === 0 || checked === true)
  // A deleted file has nothing left on disk to delete, and folders don't get this entry.
  const existing = kind === 'file' && target.file.status !== 'deleted'
  const disabled = states.some(({ busy }) => busy)
  // Entries built here are disabled as soon as one of the rows is busy. Opening, showing, hiding
  // and copying don't go through it and stay available meanwhile.
  const action = (id: string, label: string, icon: typeof Eye, onSelect: () => void, more = {}) =>
    ({ id, type: 'action', label, icon, disabled, onSelect, ...more }) as const
  const asks = { handsOffFocus: true, variant: 'destructive' } as const

  // A conflict outranks everything else, then several rows, then the kind of the row. The number
  // is that of files, not rows: two folders with 3 and 4 different changed files read as 7.
  const stageLabel = () => {
    if (conflicted.length > 0) return t('changesOverlay.markResolved')
    if (isMany) return t(isStaged ? 'git.unstageSelected' : 'git.stageSelected', { count: stageable.length })
    if (kind === 'folder') return t(isStaged ? 'git.unstageFolder' : 'git.stageFolder')
    return t(isStaged ? 'git.unstageFile' : 'git.stageFile')
  }
  const discardLabel = () => {
    if (isMany) return t('changesOverlay.discardChangesCount', { count: stageable.length })
    return t(kind === 'folder' ? 'changesOverlay.discardFolder' : 'changesOverlay.discardChanges')
  }
  // The sections come in this order even when they have no items; only the one for copying is sure
  // to have some. Discarding is left out here during a conflict, where the toolbar shows it
  // disabled. Deleting takes the paths of the rows themselves, not the stageable ones.
  return [
    {
      id: 'open',
      items: entriesOf(
        opening && { id: 'open', type: 'action', label: opening.label, icon: ExternalLink, onSelect: opening.run },
        ...(untracked ? untrackedFolderEntries(t, untracked, context) : []),
      ),
    },
    {
      id: 'conflict',
      items: entriesOf(
        ...(actions && conflicted.length > 0
          ? (['current', 'incoming'] as const).map((side) =>
              action(
                side,
                t(side === 'current' ? 'changesOverlay.useCurrentVersion' : 'changesOverlay.useIncomingVersion'),
                FileCheck,
                () => actions.onResolveSide(conflicted, side),
                { handsOffFocus: true },
              ),
            )
          : []),
      ),
    },
    {
      id: 'index',
      items: entriesOf(
        actions &&
          stageable.length > 0 &&
          action('stage', stageLabel(), isStaged ? Minus : Plus, () => actions.onToggleStage(stageable)),
        actions &&
          stageable.length > 0 &&
          conflicted.length === 0 &&
          action(
            'discard',
            discardLabel(),
            Undo2,
            () => actions.onDiscard(stageable, kind === 'folder' && !isMany ? { folder: name } : {}),
            asks,
          ),
        actions &&
          existing &&
          action(
            'delete',
            isMany ? t('changesOverlay.deleteFilesCount', { count: paths.length }) : t('changesOverlay.deleteFile'),
            Trash2,
            () => actions.onDelete(paths),
            asks,
          ),
      ),
    },
    {
      id: 'copy',
      items: [
        {
          id: 'copy-path',
          type: 'copy',
          label: t(isMany ? 'git.file.copyPaths' : 'git.file.copyPath'),
          icon: Copy,
          // Being a function, it joins the paths only when it is called, one path to a line.
          text: () => paths.map((each) => wholePath(worktreePath, each)).join('\n'),
        },
        {
          id: 'copy-relative-path',
          type: 'copy',
          label: t(isMany ? 'git.file.copyRelativePaths' : 'git.file.copyRelativePath'),
          icon: Copy,
          // Relative paths keep their forward slashes on every system, unlike the whole ones
          // above.
          text: () => paths.map(withoutSlash).join('\n'),
        },
      ],
    },
  ]
}
