/** An item of the application's menu, as a page draws it. What the item does stays in the main process. */
export type AppMenuItem =
  | { type: 'separator' }
  /** `combo` is written as in the hotkey catalogue: `Mod+Shift+P`. */
  | { type: 'item'; id: string; label: string; enabled: boolean; checked?: boolean; combo?: string }
  | { type: 'submenu'; id: string; label: string; enabled: boolean; items: readonly AppMenuItem[] }
