import type { ReactNode } from 'react'

/** A menu as data, so that a rail, a tab and a pane offer the same. */
export interface MenuSection {
  id: string
  items: readonly MenuEntry[]
}

export type MenuEntry = { id: string } & (ActionEntry | CopyEntry | SubmenuEntry | DeferredEntry)

interface ActionEntry {
  type: 'action'
  label: string
  icon?: ReactNode
  disabled?: boolean
  variant?: 'destructive'
  onSelect(): void
  /** Of the hotkey catalogue, such as `copy` or `move-tab-left`. */
  shortcut?: string
  /** With the shortcut `copy`. */
  copyText?: string
  /** Why the entry can't be chosen now. */
  lockReason?: string
}

interface CopyEntry {
  type: 'copy'
  label: string
  icon?: ReactNode
  text(): string | undefined | Promise<string | undefined>
  shortcut?: string
}

interface SubmenuEntry {
  type: 'submenu'
  label: string
  icon?: ReactNode
  content: { kind: 'items'; sections: readonly MenuSection[] } | DeferredContent
}

/** What is read, and whose code is loaded, when the submenu opens. */
export type DeferredContent =
  | { kind: 'agent'; [option: string]: unknown }
  | { kind: 'continue-as'; [option: string]: unknown }
  | { kind: 'run-command'; [option: string]: unknown }
  | { kind: 'path'; path: string; [option: string]: unknown }

/** Entries that read git's state first. Whether they show anything turns out when the menu is open. */
export type DeferredEntry =
  | { type: 'worktree-operation'; path: string; onContinue(): void; onAbort(): void }
  | { type: 'worktree-sync'; path: string }
  | { type: 'target-new' | 'target-compare'; path: string; onSelect?(): void }
  | { type: 'update-from-target'; path: string; mode: 'rebase' | 'merge'; onSelect(): void }
