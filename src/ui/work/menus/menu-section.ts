import type { CommandRunRequest } from '#common/repositories/commands.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import type { AgentPick } from '../agents/adapter-capabilities.ts'
import type { AccountRow } from '../agents/use-account-data.ts'

/** A menu as data, so that a rail, a tab and a pane offer the same. A section without items is not drawn. */
export interface MenuSection {
  id: string
  items: readonly MenuEntry[]
}

/** Its id is unique in the menu. */
export type MenuEntry = { id: string } & (PlainEntry | SubmenuEntry | DeferredEntry)

type PlainEntry = ActionEntry | CopyEntry | RefreshLinkEntry

interface ActionEntry {
  type: 'action'
  label: string
  icon?: IconComponent
  disabled?: boolean
  variant?: 'destructive'
  onSelect: () => void
  /** Of the hotkey catalogue, such as `copy` or `move-tab-left`. */
  shortcut?: string
  /** What the key copies, with the shortcut `copy`. */
  copyText?: string
  /** Why the entry can't be chosen now. */
  lockReason?: string | undefined
  /** It moves the focus, as a dialog does: the closing menu then doesn't take it back. */
  handsOffFocus?: boolean
}

/** Copies what it reads then, and says so in place of its label. */
interface CopyEntry {
  type: 'copy'
  label: string
  icon?: IconComponent
  text: () => string | undefined | Promise<string | undefined>
  disabled?: boolean
  shortcut?: string
}

/** Reads a link anew. The menu stays open meanwhile. */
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

/** What is read, and whose code is loaded, when the submenu opens. */
export type DeferredContent =
  | { kind: 'agent'; onPick: (pick: AgentPick) => void }
  | { kind: 'continue-as'; session: SessionRecord; onPick: (row: AccountRow) => void }
  | {
      kind: 'run-command'
      repoId: string
      worktreePath: string
      onRun: (request: CommandRunRequest) => void
    }
  /** The applications of this computer that open a folder. Only where the window reaches them. */
  | { kind: 'open-in'; path: string }

/** Entries that read git's state first. Whether they show anything turns out when the menu is open. */
export type DeferredEntry =
  /** `onAbort` gets what puts the focus back where it was when the menu was opened. */
  | { type: 'worktree-operation'; path: string; onContinue: () => void; onAbort: (restoreFocus: () => void) => void }
  /** Pulling and pushing its branch. `onPush` gets by with a menu that is gone. */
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

/** Leaves out what the place around the menu can't do. */
export const entriesOf = (...entries: readonly (MenuEntry | false | '' | null | undefined)[]): MenuEntry[] =>
  entries.filter((entry) => typeof entry === 'object' && entry !== null)
