import type { HotkeyGroup } from '#contract/hotkeys/catalog.ts'
import type { HostProfileTarget } from '#ui/remote/profiles/use-open-host-profile.ts'

/** Something that the palette can do. `key` also counts how often it was chosen, and `keywords` find it as the label does. */
export type PaletteCommand = { key: string; label: string; keywords?: readonly string[] } & (
  | { kind: 'hotkey'; id: string; group: HotkeyGroup; rebindable: boolean }
  | { kind: 'settings-page'; firstSectionId: string }
  /** Null for the default one. */
  | { kind: 'profile'; profileId: string | null }
  /** One on another machine, which gets a profile here. */
  | { kind: 'profile'; host: HostProfileTarget }
  | { kind: 'window'; windowId: number }
  | { kind: 'organization'; organizationId: string }
  | { kind: 'remote'; targetId: string | null }
)

export interface PaletteCommandGroup {
  /** The matches of a query have none. */
  heading?: string
  commands: PaletteCommand[]
  /** The commands that the person has used, for the recent group. */
  usedKeys?: ReadonlySet<string>
}
