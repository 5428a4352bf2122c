/*
 * Holds the application's commands with their default key combinations and the hints for sharing a
 * key with a terminal or text field, and turns them into the exported catalogue. The rows are
 * checked against `HotkeyRow` but keep their literal types, so `Row` and `Command` can be derived
 * from them and the compiler can check the ids that `labelOf` receives. When the module loads, the
 * rows are mapped once, in order, and the entries without a label of their own get one.
 * `terminalKeyRouting` then searches the result from the top, after the bindings in force, so
 * moving a row can change which hints a shared combination gets.
 */
import type { PlainMessageKey } from '#contract/messages/english.ts'

/**
 * The part of the application that an entry belongs to. Two groups may use the same combination:
 * `Mod+1` is `focus-panel-1` in `dashboard` and `focus-column-chat` in `taskPage`. The group plays
 * no part when `findBinding` compares a combination, so for a shared one the hints of the earlier
 * row count. With `Mod+B`, `changes-toggle-sidebar` stands before `toggle-side-panel` and has no
 * hints, so the answer is empty although the later row sets `terminalKeepsCtrl`. Check for such
 * pairs before moving a row or giving it a hint.
 */
export type HotkeyGroup = 'general' | 'dashboard' | 'navigation' | 'taskPage' | 'codeView' | 'chat' | 'changes'

/** How a focused terminal or text field shares a key with the application. Absent means false. */
export interface KeyRouting {
  /** A focused terminal receives the key when it is pressed with Control; the command doesn't run there. */
  terminalKeepsCtrl?: boolean
  /** The command runs even while a terminal has the focus; the terminal never receives the key. */
  terminalYieldsAlways?: boolean
  /** The key stays with a focused text field. */
  yieldsToTextField?: boolean
}

/** What a key press is compared with: a catalogue entry, or one with the user's own combination. */
export interface HotkeyBinding extends KeyRouting {
  /**
   * Unique in the catalogue, because `aliasOf`, `yieldsTo` and the keys of `HotkeyOverrides` refer
   * to entries by it. For a command without its own label it is also part of the message key.
   * Renaming one therefore reaches further than its row: a new name for `prev-tab` needs the same
   * change in the `aliasOf` of `prev-tab-alt` and a message under the new key, and combinations
   * that a user has stored under the old id no longer belong to a command. Matching a key press
   * against a binding doesn't look at the id.
   */
  id: string
  /** `Mod+Shift+K`: modifiers and one key; empty without a default. See `combos.ts`. */
  combo: string
  /**
   * Whether the entry counts on macOS only. `findBinding` passes over it elsewhere, as if the
   * combination were free. `code-find-next-mac` shows the effect: on macOS `Mod+G` finds this
   * entry, which has no hints, so the routing is empty. Elsewhere the entry is skipped, no other
   * row has Control and G alone, and `routingByKey` decides by the letter, so that a terminal
   * keeps `Ctrl+G`. An entry with neither platform flag counts on both sides, and one with both
   * flags would match nowhere.
   */
  macOnly?: boolean
  /** Whether the key is for Windows and Linux only. */
  nonMacOnly?: boolean
}

/**
 * A catalogue entry: what a key press is compared with, and what the rest of the application needs
 * to know about the command. Because it extends `HotkeyBinding`, the catalogue can be searched by
 * the same function as the user's bindings. An alias is an entry of its own and takes nothing but
 * the label from its command, so flags have to be repeated where they are wanted:
 * `navigate-back-mac` sets `repeatable` again. They may also differ on purpose of the key:
 * `toggle-ask-orvane-alt` on `Mod+L` sets `terminalKeepsCtrl`, while its command on `Mod+K`
 * doesn't.
 */
export interface HotkeyDefinition extends HotkeyBinding {
  /**
   * A message key, not the text itself. A row may leave it out, but here it is required, since the
   * mapping into `HotkeyCatalog` fills it in. An alias must end up with the same label as its
   * command, so that both combinations go by one name; a test compares the two.
   */
  label: PlainMessageKey
  /**
   * An alias must name the same group as its command. The compiler doesn't notice a difference,
   * because a row is free to use whichever group it likes; the catalogue test does, and reports
   * the alias as stray. Moving a command to another group therefore means moving its aliases too,
   * for example `move-tab-left-alt` together with `move-tab-left`.
   */
  group: HotkeyGroup
  /** The command for which this entry is one more default combination. Every other entry is a command itself. */
  aliasOf?: string
  /** Whether the user can't rebind the command. */
  fixed?: boolean
  /** Whether the command runs again while the key auto-repeats. */
  repeatable?: boolean
  /** Whether the command is missing from the shortcut settings, and its combination is never shown. */
  unlisted?: boolean
  /**
   * Whether the entry is meant for the desktop application. It is a mark for the code that offers
   * commands and doesn't take the entry out of the terminal routing, which looks at the
   * combination and the platform flags. `close-tab` is such an entry: off macOS, `Ctrl+W` finds it
   * through `Mod+W` and gets its `terminalKeepsCtrl`, whether or not the caller runs in the
   * desktop application.
   */
  desktopOnly?: boolean
  /** Whether the command is offered in development builds only. */
  devOnly?: boolean
  /** `main` when the desktop's main process matches the key before the page sees it. */
  layer?: 'main' | 'renderer'
  /** Whether the key is registered with the operating system, so that it works while no window has the focus. */
  global?: boolean
  /** Where the application's menu shows the combination: on every platform, or on macOS only. */
  menuAccelerator?: true | 'mac'
  /** Whether the application menu's own item takes the key, so that the page doesn't handle it. */
  menuOwnsKey?: boolean
  /** The entry with the same combination that takes the key where its command is active. */
  yieldsTo?: string
}

/** An entry as it is written down below. The label is `hotkey.` and the command's id, unless the row names another. */
type HotkeyRow = Omit<HotkeyDefinition, 'label'> & { label?: PlainMessageKey }

/** The commands. Their order matters: a look-up by combination takes the first entry that fits. */
const rows = [
  { id: 'open-settings', combo: 'Mod+,', group: 'general', menuAccelerator: true },
  { id: 'toggle-ask-orvane', combo: 'Mod+K', group: 'general' },
  {
    id: 'toggle-ask-orvane-alt',
    combo: 'Mod+L',
    group: 'general',
    aliasOf: 'toggle-ask-orvane',
    terminalKeepsCtrl: true,
  },
  { id: 'toggle-ask-orvane-terminal', combo: 'Ctrl+`', group: 'general', terminalYieldsAlways: true },
  { id: 'new-ask-orvane-chat', combo: 'Mod+Shift+K', group: 'general' },
  { id: 'new-ask-orvane-chat-alt', combo: 'Mod+Shift+L', group: 'general', aliasOf: 'new-ask-orvane-chat' },
  { id: 'new-task', combo: 'Mod+N', group: 'general', menuAccelerator: true },
  { id: 'import-shared-task', combo: '', group: 'general', unlisted: true },
  { id: 'send-feedback', combo: '', group: 'general' },
  { id: 'open-documentation', combo: '', group: 'general' },
  { id: 'appearance-light', combo: '', group: 'general' },
  { id: 'appearance-dark', combo: '', group: 'general' },
  { id: 'appearance-system', combo: '', group: 'general' },
  { id: 'dashboard-layout-list', combo: '', group: 'dashboard' },
  { id: 'dashboard-layout-board', combo: '', group: 'dashboard' },
  { id: 'dashboard-layout-graph', combo: '', group: 'dashboard' },
  { id: 'toggle-your-groups', combo: 'Shift+G', group: 'dashboard', fixed: true },
  { id: 'task-row-star', combo: 'I', group: 'dashboard', fixed: true },
  { id: 'task-row-archive', combo: 'E', group: 'dashboard', fixed: true },
  { id: 'task-row-read', combo: 'U', group: 'dashboard', fixed: true },
  { id: 'task-row-hold', combo: 'H', group: 'dashboard', fixed: true },
  { id: 'task-row-pick', combo: 'X', group: 'dashboard', fixed: true },
  { id: 'task-row-pick-range', combo: 'Shift+X', group: 'dashboard', fixed: true },
  { id: 'task-row-rename', combo: 'R', group: 'dashboard', fixed: true },
  { id: 'task-row-open', combo: 'O', group: 'dashboard', fixed: true },
  { id: 'task-row-progress', combo: 'S', group: 'dashboard', fixed: true },
  { id: 'task-row-group', combo: 'G', group: 'dashboard', fixed: true },
  { id: 'task-row-menu', combo: '.', group: 'dashboard', fixed: true },
  { id: 'task-row-delete', combo: 'Delete', group: 'dashboard', fixed: true },
  { id: 'task-row-delete-alt', combo: 'Backspace', group: 'dashboard', aliasOf: 'task-row-delete' },
  { id: 'task-row-next', combo: 'J', group: 'dashboard', fixed: true, repeatable: true },
  { id: 'task-row-previous', combo: 'K', group: 'dashboard', fixed: true, repeatable: true },
  { id: 'go-to-next-attention-task', combo: '', group: 'navigation' },
  { id: 'go-to-next-unread-task', combo: '', group: 'navigation' },
  { id: 'go-to-next-needs-you-task', combo: 'F8', group: 'navigation', terminalYieldsAlways: true },
  { id: 'show-release-notes', combo: '', group: 'general' },
  { id: 'show-about', combo: '', group: 'general' },
  { id: 'check-for-updates', combo: '', group: 'general' },
  { id: 'clean-up-worktrees', combo: '', group: 'general' },
  { id: 'add-profile', combo: '', group: 'general' },
  { id: 'new-local-window', combo: '', group: 'general', desktopOnly: true },
  { id: 'show-logs', combo: '', group: 'general', desktopOnly: true },
  { id: 'restart-to-update', combo: '', group: 'general', desktopOnly: true },
  { id: 'sign-in', combo: '', group: 'general' },
  { id: 'create-account', combo: '', group: 'general' },
  { id: 'sign-out', combo: '', group: 'general' },
  { id: 'import-from-app', combo: '', group: 'general' },
  { id: 'open-profiles-settings', combo: '', group: 'general', unlisted: true },
  { id: 'switch-tab-1', combo: 'Alt+1', group: 'navigation', unlisted: true },
  { id: 'switch-tab-2', combo: 'Alt+2', group: 'navigation', unlisted: true },
  { id: 'switch-tab-3', combo: 'Alt+3', group: 'navigation', unlisted: true },
  { id: 'switch-tab-4', combo: 'Alt+4', group: 'navigation', unlisted: true },
  { id: 'switch-tab-5', combo: 'Alt+5', group: 'navigation', unlisted: true },
  { id: 'switch-tab-6', combo: 'Alt+6', group: 'navigation', unlisted: true },
  { id: 'switch-tab-7', combo: 'Alt+7', group: 'navigation', unlisted: true },
  { id: 'switch-tab-8', combo: 'Alt+8', group: 'navigation', unlisted: true },
  { id: 'switch-tab-9', combo: 'Alt+9', group: 'navigation', unlisted: true },
  { id: 'prev-tab', combo: 'Mod+Shift+[', group: 'navigation' },
  { id: 'next-tab', combo: 'Mod+Shift+]', group: 'navigation' },
  { id: 'prev-tab-alt', combo: 'Ctrl+PageUp', group: 'navigation', aliasOf: 'prev-tab', nonMacOnly: true },
  { id: 'next-tab-alt', combo: 'Ctrl+PageDown', group: 'navigation', aliasOf: 'next-tab', nonMacOnly: true },
  { id: 'move-tab-left', combo: 'Mod+Alt+[', group: 'navigation' },
  { id: 'move-tab-right', combo: 'Mod+Alt+]', group: 'navigation' },
  {
    id: 'move-tab-left-alt',
    combo: 'Ctrl+Shift+PageUp',
    group: 'navigation',
    aliasOf: 'move-tab-left',
    nonMacOnly: true,
  },
  {
    id: 'move-tab-right-alt',
    combo: 'Ctrl+Shift+PageDown',
    group: 'navigation',
    aliasOf: 'move-tab-right',
    nonMacOnly: true,
  },
  { id: 'reopen-closed-tab', combo: 'Mod+Shift+T', group: 'navigation', unlisted: true },
  { id: 'move-panel-left', combo: 'Mod+Alt+Shift+ArrowLeft', group: 'dashboard' },
  { id: 'move-panel-right', combo: 'Mod+Alt+Shift+ArrowRight', group: 'dashboard' },
  {
    id: 'move-panel-left-alt',
    combo: 'Mod+Alt+ArrowLeft',
    group: 'dashboard',
    aliasOf: 'move-panel-left',
    unlisted: true,
  },
  {
    id: 'move-panel-right-alt',
    combo: 'Mod+Alt+ArrowRight',
    group: 'dashboard',
    aliasOf: 'move-panel-right',
    unlisted: true,
  },
  { id: 'move-panel-up', combo: 'Mod+Alt+Shift+ArrowUp', group: 'dashboard' },
  { id: 'move-panel-down', combo: 'Mod+Alt+Shift+ArrowDown', group: 'dashboard' },
  { id: 'move-task-stage-left', combo: 'Mod+Shift+ArrowLeft', group: 'dashboard' },
  { id: 'move-task-stage-right', combo: 'Mod+Shift+ArrowRight', group: 'dashboard' },
  { id: 'focus-panel-1', combo: 'Mod+1', group: 'dashboard' },
  { id: 'focus-panel-2', combo: 'Mod+2', group: 'dashboard' },
  { id: 'focus-panel-3', combo: 'Mod+3', group: 'dashboard' },
  { id: 'focus-panel-4', combo: 'Mod+4', group: 'dashboard' },
  { id: 'focus-panel-5', combo: 'Mod+5', group: 'dashboard' },
  { id: 'focus-panel-6', combo: 'Mod+6', group: 'dashboard' },
  { id: 'focus-panel-7', combo: 'Mod+7', group: 'dashboard' },
  { id: 'focus-panel-8', combo: 'Mod+8', group: 'dashboard' },
  { id: 'focus-panel-9', combo: 'Mod+9', group: 'dashboard' },
  { id: 'list-prev-item', combo: 'Alt+Shift+ArrowUp', group: 'dashboard', repeatable: true },
  { id: 'list-next-item', combo: 'Alt+Shift+ArrowDown', group: 'dashboard', repeatable: true },
  { id: 'panel-switcher-prev', combo: 'Ctrl+Shift+Tab', group: 'dashboard', terminalYieldsAlways: true },
  { id: 'panel-switcher-next', combo: 'Ctrl+Tab', group: 'dashboard', terminalYieldsAlways: true },
  { id: 'maximize-panel', combo: 'Mod+Shift+M', group: 'dashboard' },
  { id: 'maximize-terminals', combo: 'Mod+Shift+J', group: 'dashboard' },
  { id: 'toggle-changes-pane', combo: 'Mod+Shift+G', group: 'dashboard' },
  { id: 'toggle-dashboard-list', combo: 'Mod+Shift+B', group: 'dashboard' },
  { id: 'toggle-resources-pane', combo: 'Mod+Shift+E', group: 'dashboard' },
  { id: 'focus-column-chat', combo: 'Mod+1', group: 'taskPage' },
  { id: 'focus-column-changes', combo: 'Mod+2', group: 'taskPage' },
  { id: 'focus-column-resources', combo: 'Mod+3', group: 'taskPage' },
  { id: 'session-switcher-prev', combo: 'Ctrl+Shift+Tab', group: 'taskPage', terminalYieldsAlways: true },
  { id: 'session-switcher-next', combo: 'Ctrl+Tab', group: 'taskPage', terminalYieldsAlways: true },
  { id: 'maximize-drawer', combo: 'Mod+Shift+J', group: 'taskPage' },
  { id: 'add-dialog-preview', combo: 'Mod+Alt+P', group: 'taskPage' },
  { id: 'region-cycle-next', combo: 'F6', group: 'navigation', terminalYieldsAlways: true },
  { id: 'region-cycle-prev', combo: 'Shift+F6', group: 'navigation', terminalYieldsAlways: true },
  { id: 'open-launcher', combo: 'Shift+Alt+N', group: 'general', global: true, layer: 'main' },
  { id: 'new-window', combo: 'Mod+Shift+N', group: 'general', layer: 'main' },
  { id: 'quit', combo: 'Ctrl+Q', group: 'general', nonMacOnly: true, layer: 'main' },
  { id: 'zoom-in', combo: 'Mod+=', group: 'general', layer: 'main' },
  { id: 'zoom-out', combo: 'Mod+-', group: 'general', layer: 'main' },
  { id: 'zoom-reset', combo: 'Mod+0', group: 'general', layer: 'main' },
  {
    id: 'quit-mac',
    combo: 'Mod+Q',
    group: 'general',
    macOnly: true,
    fixed: true,
    desktopOnly: true,
    menuOwnsKey: true,
    label: 'hotkey.quit',
  },
  { id: 'quit-and-end-sessions', combo: '', group: 'general', desktopOnly: true },
  {
    id: 'toggle-full-screen',
    combo: 'F11',
    group: 'general',
    nonMacOnly: true,
    fixed: true,
    desktopOnly: true,
    menuOwnsKey: true,
  },
  {
    id: 'toggle-full-screen-mac',
    combo: 'Mod+Ctrl+F',
    group: 'general',
    aliasOf: 'toggle-full-screen',
    macOnly: true,
    menuOwnsKey: true,
  },
  { id: 'minimize-window', combo: 'Mod+M', group: 'general', fixed: true, desktopOnly: true, menuOwnsKey: true },
  { id: 'zoom-window', combo: '', group: 'general', macOnly: true, desktopOnly: true },
  { id: 'reload-window', combo: 'Mod+R', group: 'general', fixed: true, desktopOnly: true, menuOwnsKey: true },
  { id: 'force-reload-window', combo: '', group: 'general', desktopOnly: true },
  {
    id: 'hide-app',
    combo: 'Mod+H',
    group: 'general',
    macOnly: true,
    fixed: true,
    desktopOnly: true,
    menuOwnsKey: true,
  },
  {
    id: 'hide-other-apps',
    combo: 'Mod+Alt+H',
    group: 'general',
    macOnly: true,
    fixed: true,
    desktopOnly: true,
    menuOwnsKey: true,
  },
  { id: 'show-all-apps', combo: '', group: 'general', macOnly: true, desktopOnly: true },
  { id: 'bring-all-to-front', combo: '', group: 'general', macOnly: true, desktopOnly: true },
  {
    id: 'toggle-dev-tools',
    combo: 'Ctrl+Shift+I',
    group: 'general',
    nonMacOnly: true,
    fixed: true,
    desktopOnly: true,
    devOnly: true,
    menuOwnsKey: true,
  },
  {
    id: 'toggle-dev-tools-mac',
    combo: 'Mod+Alt+I',
    group: 'general',
    aliasOf: 'toggle-dev-tools',
    macOnly: true,
    devOnly: true,
    menuOwnsKey: true,
  },
  {
    id: 'toggle-orvane-dev-tools',
    combo: 'Ctrl+Shift+D',
    group: 'general',
    nonMacOnly: true,
    fixed: true,
    desktopOnly: true,
    devOnly: true,
    menuOwnsKey: true,
  },
  {
    id: 'toggle-orvane-dev-tools-mac',
    combo: 'Mod+Alt+K',
    group: 'general',
    aliasOf: 'toggle-orvane-dev-tools',
    macOnly: true,
    devOnly: true,
    menuOwnsKey: true,
  },
  { id: 'copy', combo: 'Mod+C', group: 'general', fixed: true },
  { id: 'close-window', combo: 'Mod+Shift+W', group: 'general', layer: 'main' },
  { id: 'close-tab', combo: 'Mod+W', group: 'navigation', desktopOnly: true, terminalKeepsCtrl: true },
  {
    id: 'close-tab-alt',
    combo: 'Ctrl+F4',
    group: 'navigation',
    aliasOf: 'close-tab',
    nonMacOnly: true,
    desktopOnly: true,
  },
  { id: 'toggle-terminal', combo: 'Mod+J', group: 'general', layer: 'main' },
  { id: 'new-session', combo: 'Mod+T', group: 'general' },
  { id: 'rename-task', combo: 'F2', group: 'general' },
  { id: 'delete-task', combo: 'Mod+Shift+Backspace', group: 'general' },
  { id: 'open-remote-connections', combo: 'Mod+Shift+R', group: 'general' },
  { id: 'dashboard-find', combo: 'Mod+F', group: 'dashboard' },
  { id: 'dashboard-find-slash', combo: '/', group: 'dashboard', fixed: true },
  { id: 'code-find', combo: 'Mod+F', group: 'codeView' },
  { id: 'code-find-next', combo: 'F3', group: 'codeView' },
  { id: 'code-find-next-mac', combo: 'Mod+G', group: 'codeView', aliasOf: 'code-find-next', macOnly: true },
  { id: 'code-find-previous', combo: 'Shift+F3', group: 'codeView' },
  {
    id: 'code-find-previous-mac',
    combo: 'Mod+Shift+G',
    group: 'codeView',
    aliasOf: 'code-find-previous',
    macOnly: true,
  },
  { id: 'code-find-match-case', combo: 'Alt+C', group: 'codeView', nonMacOnly: true },
  {
    id: 'code-find-match-case-mac',
    combo: 'Mod+Alt+C',
    group: 'codeView',
    aliasOf: 'code-find-match-case',
    macOnly: true,
  },
  { id: 'code-find-whole-word', combo: 'Alt+W', group: 'codeView', nonMacOnly: true },
  {
    id: 'code-find-whole-word-mac',
    combo: 'Mod+Alt+W',
    group: 'codeView',
    aliasOf: 'code-find-whole-word',
    macOnly: true,
  },
  { id: 'code-find-regex', combo: 'Alt+R', group: 'codeView', nonMacOnly: true },
  { id: 'code-find-regex-mac', combo: 'Mod+Alt+R', group: 'codeView', aliasOf: 'code-find-regex', macOnly: true },
  { id: 'code-find-only-in-changes', combo: 'Alt+L', group: 'codeView', nonMacOnly: true },
  {
    id: 'code-find-only-in-changes-mac',
    combo: 'Mod+Alt+L',
    group: 'codeView',
    aliasOf: 'code-find-only-in-changes',
    macOnly: true,
  },
  { id: 'chat-search', combo: 'Mod+F', group: 'chat' },
  { id: 'chat-prev-prompt', combo: 'Mod+Alt+ArrowUp', group: 'chat', repeatable: true },
  { id: 'chat-next-prompt', combo: 'Mod+Alt+ArrowDown', group: 'chat', repeatable: true },
  { id: 'chat-interrupt-and-send', combo: 'Mod+Shift+Enter', group: 'chat' },
  { id: 'chat-send-after-turn', combo: 'Alt+Enter', group: 'chat' },
  { id: 'terminal-transcript-toggle', combo: 'Mod+Shift+X', group: 'chat' },
  { id: 'toggle-dictation', combo: 'Mod+Shift+ ', group: 'chat' },
  { id: 'read-last-reply', combo: '', group: 'chat' },
  { id: 'changes-filter', combo: 'Mod+P', group: 'changes' },
  { id: 'changes-prev-file', combo: 'Alt+ArrowUp', group: 'changes', yieldsToTextField: true },
  { id: 'changes-next-file', combo: 'Alt+ArrowDown', group: 'changes', yieldsToTextField: true },
  { id: 'changes-next-change', combo: 'F7', group: 'changes', repeatable: true },
  { id: 'changes-prev-change', combo: 'Shift+F7', group: 'changes', repeatable: true },
  { id: 'changes-toggle-sidebar', combo: 'Mod+B', group: 'changes' },
  { id: 'toggle-side-panel', combo: 'Mod+B', group: 'general', terminalKeepsCtrl: true },
  { id: 'changes-show-all', combo: 'Mod+Shift+A', group: 'changes', yieldsToTextField: true },
  { id: 'changes-comment', combo: 'Mod+Shift+C', group: 'changes', label: 'changesOverlay.commentOnSelection' },
  { id: 'changes-edit-working-copy', combo: 'Mod+E', group: 'changes' },
  { id: 'open-file', combo: 'Mod+O', group: 'general', menuAccelerator: 'mac' },
  { id: 'open-folder', combo: 'Mod+Shift+O', group: 'general', menuAccelerator: 'mac' },
  { id: 'go-to-file', combo: 'Mod+P', group: 'general', menuAccelerator: 'mac', yieldsTo: 'changes-filter' },
  { id: 'go-to-task', combo: 'Mod+Shift+P', group: 'general', menuAccelerator: 'mac' },
  { id: 'go-to-task-alt', combo: 'F1', group: 'general', aliasOf: 'go-to-task', terminalYieldsAlways: true },
  { id: 'palette-scope', combo: 'Alt+S', group: 'general', nonMacOnly: true },
  { id: 'palette-scope-mac', combo: 'Mod+Alt+S', group: 'general', aliasOf: 'palette-scope', macOnly: true },
  { id: 'escape', combo: 'Escape', group: 'general', fixed: true },
  { id: 'navigate-back', combo: 'Alt+ArrowLeft', group: 'navigation', nonMacOnly: true, repeatable: true },
  { id: 'navigate-forward', combo: 'Alt+ArrowRight', group: 'navigation', nonMacOnly: true, repeatable: true },
  {
    id: 'navigate-back-mac',
    combo: 'Mod+[',
    group: 'navigation',
    aliasOf: 'navigate-back',
    macOnly: true,
    repeatable: true,
  },
  {
    id: 'navigate-forward-mac',
    combo: 'Mod+]',
    group: 'navigation',
    aliasOf: 'navigate-forward',
    macOnly: true,
    repeatable: true,
  },
] as const satisfies readonly HotkeyRow[]

/**
 * The union of the exact row types, with ids such as `'new-task'` as literals. This depends on `as
 * const satisfies` above: `as const` keeps the literals, and `satisfies` checks the rows without
 * replacing their type. If `rows` were declared as `readonly HotkeyRow[]` instead, `id` and
 * `aliasOf` would widen to `string`, and a misspelt `aliasOf` would no longer be a compile error
 * at the call of `labelOf`.
 */
type Row = (typeof rows)[number]
/**
 * The rows that are commands themselves. A row drops out as soon as it has an `aliasOf`, whatever
 * its id looks like: `toggle-full-screen-mac` is an alias and is left out, while `quit-mac` has no
 * `aliasOf` and stays a command next to `quit`. Since the ids that `labelOf` accepts come from
 * here, an alias without its own label can't point at another alias. For an alias that does name a
 * label the compiler has no such check, and the catalogue test covers that case.
 */
type Command = Exclude<Row, { aliasOf: string }>

/** Every command that has, or can be given, a keyboard shortcut. */
export const HotkeyCatalog: readonly HotkeyDefinition[] = rows.map((row) => ({
  ...row,
  label: 'label' in row ? row.label : labelOf('aliasOf' in row ? row.aliasOf : row.id),
}))

/**
 * Takes the id of a command that has no label of its own; for an alias the caller passes `aliasOf`
 * instead of the alias's id. So `prev-tab-alt` is looked up as `prev-tab` and gets
 * `hotkey.prev-tab`, the label of its command. `quit-mac` and `changes-comment` are not accepted,
 * because they name their labels in the row, and an alias of either would have to do the same.
 * This must stay a function declaration: `HotkeyCatalog` calls it above while the module loads,
 * and a `const` would not be initialised yet.
 */
function labelOf(command: Exclude<Command, { label: string }>['id']): PlainMessageKey {
  // The compiler checks the resulting key against `PlainMessageKey` for the ids that the parameter
  // allows. A new command therefore needs a message under `hotkey.` and its id, or a label in its
  // row. A cast to `string` or to the key type here would remove that check, and a missing message
  // would show up only at run time.
  return `hotkey.${command}`
}
