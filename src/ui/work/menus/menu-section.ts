import type { CommandRunRequest } from '#common/repositories/commands.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import type { AgentPick } from '../agents/adapter-capabilities.ts'
import type { AccountRow } from '../agents/use-account-data.ts'

/**
 * A part of a menu, as data, so that a rail, a tab and a pane can offer the same. A section without items isn't drawn.
 */
export interface MenuSection {
  id: string
  items: readonly MenuEntry[]
}

/** An entry of a menu. Its id is unique there. */
export type MenuEntry = { id: string } & (PlainEntry | SubmenuEntry | DeferredEntry)

type PlainEntry = ActionEntry | CopyEntry | RefreshLinkEntry

interface ActionEntry {
  type: 'action'
  label: string
  icon?: IconComponent
  disabled?: boolean
  variant?: 'destructive'
  onSelect: () => void
  /** A name from the hotkey catalogue, such as `copy` or `move-tab-left`. */
  shortcut?: string
  /** The text to copy, for the shortcut `copy`. */
  copyText?: string
  /** Why the entry can't be chosen now. */
  lockReason?: string | undefined
  /** The entry moves the focus itself, as a dialog does, so the closing menu doesn't take it back. */
  handsOffFocus?: boolean
}

/** Reads a text when it is chosen, copies it, and confirms that in place of its label. */
interface CopyEntry {
  type: 'copy'
  label: string
  icon?: IconComponent
  text: () => string | undefined | Promise<string | undefined>
  disabled?: boolean
  shortcut?: string
}

/** Reads a link's state from its host again. The menu stays open meanwhile. */
export interface RefreshLinkEntry {
  type: 'refresh-link'
  onRefresh: () => Promise<unknown>
}

interface SubmenuEntry {
  type: 'submenu'
  label: string
  icon?: IconComponent
  content: { kind: 'items'; sections: readonly MenuSection[] } | DeferredContent
}

/** The content of submenus that read their data and load their code when they open. */
export type DeferredContent =
  | { kind: 'agent'; onPick: (pick: AgentPick) => void }
  | { kind: 'continue-as'; session: SessionRecord; onPick: (row: AccountRow) => void }
  | {
      kind: 'run-command'
      repoId: string
      worktreePath: string
      onRun: (request: CommandRunRequest) => void
    }
  /** The applications that can open the folder. Offer it only where the page runs on the folder's computer. */
  | { kind: 'open-in'; path: string }

/**
 * Entries that depend on git's state. That is read when the menu opens, and may show that there is nothing to offer.
 */
export type DeferredEntry =
  /** `onAbort` gets a function that returns the focus to where it was when the menu was opened. */
  | { type: 'worktree-operation'; path: string; onContinue: () => void; onAbort: (restoreFocus: () => void) => void }
  /** Pulls and pushes the worktree's branch. `onPush` may be called after the menu has closed. */
  | { type: 'worktree-sync'; path: string; onPush: () => void }
  | { type: 'target-new'; path: string; onSelect: () => void }
  | { type: 'target-compare'; path: string }
  | { type: 'target-update'; path: string; mode: 'rebase' | 'merge'; onSelect: () => void }

const deferredTypes: ReadonlySet<string> = new Set<DeferredEntry['type']>([
  'worktree-operation',
  'worktree-sync',
  'target-new',
  'target-compare',
  'target-update',
])

export const isDeferredEntry = (entry: MenuEntry): entry is { id: string } & DeferredEntry =>
  deferredTypes.has(entry.type)

/** Makes a list of entries without the missing ones, for menus that offer some only in certain places. */
export const entriesOf = (...entries: readonly (MenuEntry | false | '' | null | undefined)[]): MenuEntry[] =>
  entries.filter((entry) => typeof entry === 'object' && entry !== null)
