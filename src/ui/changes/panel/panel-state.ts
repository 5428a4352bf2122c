import { isSha } from '#common/git/revisions.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { workingRowKey, type DiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import { parseDiffScope, type DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'

export type ChangesPanelMode = 'changes' | 'files' | 'comments'

/** One preference for every changes panel. */
export type ListLayout = 'flat' | 'tree'

/** What a mode comes back with after the other was shown. */
export interface HeldPanelState {
  scope: DiffScope
  /** The commit, or the working tree's row, where a selection of a run began. */
  runAnchor: string | null
  activeFile: string | null
}

export interface ChangesPanelState extends HeldPanelState {
  /** `all-files` goes with the scope `all` only. */
  treeMode: 'changed' | 'all-files'
  /** As typed. */
  filter: string
  searchOpen: boolean
  /** Somebody asked for this very scope, so it doesn't follow the branch. */
  isPinned: boolean
  /** Only while all files are shown. */
  heldChanges: HeldPanelState | null
  /** Only while the changes are shown. */
  heldFiles: HeldPanelState | null
}

export type ChangesPanelAction =
  | { type: 'apply-origin'; origin: DiffViewState }
  /** `runAnchor`: the commit where a selection of a run begins. */
  | { type: 'set-scope'; scope: DiffScope; runAnchor?: string | null }
  | { type: 'set-tree-mode'; treeMode: ChangesPanelState['treeMode'] }
  | { type: 'set-filter'; filter: string }
  | { type: 'set-search-open'; open: boolean }
  | { type: 'set-active-file'; path: string | null }

export const filterLengthLimit = 500

const allChanges = (activeFile: string | null): HeldPanelState => ({
  scope: { kind: 'all' },
  runAnchor: null,
  activeFile,
})

export const createPanelState = (scope: DiffScope): ChangesPanelState => ({
  ...allChanges(null),
  scope,
  treeMode: 'changed',
  filter: '',
  searchOpen: false,
  isPinned: false,
  heldChanges: null,
  heldFiles: null,
})

/** Answers the same state when nothing changes. */
export function reducePanelState(state: ChangesPanelState, action: ChangesPanelAction): ChangesPanelState {
  switch (action.type) {
    case 'apply-origin': {
      const { scope, selection, file, treeMode = 'changed' } = action.origin
      const isPinned = action.origin.pinnedScope === true
      const shown = { ...createPanelState(scope), isPinned, activeFile: selection[0]?.path ?? file ?? null }
      return treeMode === 'all-files'
        ? { ...reducePanelState(shown, { type: 'set-tree-mode', treeMode }), activeFile: shown.activeFile }
        : shown
    }
    case 'set-scope': {
      // All files go with all changes only.
      const shown =
        action.scope.kind === 'all' ? state : reducePanelState(state, { type: 'set-tree-mode', treeMode: 'changed' })
      return { ...shown, scope: action.scope, runAnchor: action.runAnchor ?? null, isPinned: false }
    }
    case 'set-tree-mode': {
      if (state.treeMode === action.treeMode) return state
      const { scope, runAnchor, activeFile } = state
      const held = { scope, runAnchor, activeFile }
      return action.treeMode === 'all-files'
        ? {
            ...state,
            ...(state.heldFiles ?? allChanges(null)),
            treeMode: 'all-files',
            heldChanges: held,
            heldFiles: null,
          }
        : { ...state, ...(state.heldChanges ?? held), treeMode: 'changed', heldChanges: null, heldFiles: held }
    }
    case 'set-filter': {
      const filter = action.filter.slice(0, filterLengthLimit)
      return state.filter === filter ? state : { ...state, filter }
    }
    case 'set-search-open':
      if (state.searchOpen === action.open) return state
      // Nobody would see what hides the other files.
      return { ...state, searchOpen: action.open, ...(!action.open && { filter: '' }) }
    case 'set-active-file':
      return state.activeFile === action.path ? state : { ...state, activeFile: action.path }
  }
}

function parseHeldState(raw: unknown): HeldPanelState | undefined {
  const { scope: rawScope, runAnchor = null, activeFile = null } = recordOf(raw) ?? {}
  const scope = parseDiffScope(rawScope)
  const isAnchor =
    runAnchor === null || runAnchor === workingRowKey || (typeof runAnchor === 'string' && isSha(runAnchor))
  const isFile = activeFile === null || typeof activeFile === 'string'
  return scope && isAnchor && isFile ? { scope, runAnchor, activeFile } : undefined
}

/** Reads what a window or an address kept. What doesn't fit together is refused whole. */
export function parseChangesPanelState(raw: unknown): ChangesPanelState | undefined {
  const stored = recordOf(raw)
  const held = parseHeldState(stored)
  if (!stored || !held) return undefined
  const { treeMode } = stored
  if (treeMode !== 'changed' && !(treeMode === 'all-files' && held.scope.kind === 'all')) return undefined
  const filter = (textOf(stored.filter) ?? '').slice(0, filterLengthLimit)
  return {
    ...held,
    treeMode,
    filter,
    searchOpen: stored.searchOpen === true || filter !== '',
    isPinned: false,
    heldChanges: (treeMode === 'all-files' && parseHeldState(stored.heldChanges)) || null,
    heldFiles: (treeMode === 'changed' && parseHeldState(stored.heldFiles)) || null,
  }
}
