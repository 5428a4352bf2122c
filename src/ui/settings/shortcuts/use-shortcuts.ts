/*
 * Gives the shortcut settings their rows, the overrides and the ways to change them. Recording and
 * resetting take the same path: changeShortcut looks for clashes, and without any the change is
 * saved at once. With clashes the request is kept as the conflict until resolve saves it or cancel
 * drops it.
 */
import { useMemo, useState } from 'react'
import { hotkeyOverridesKey, isHotkeyOverrides, type HotkeyOverrides } from '#contract/hotkeys/overrides.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { hostCommands, listShortcutRows, type ShortcutRow } from '#ui/components/primitives/hotkeys/bindings.ts'
import { useHotkeyManager } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { isDesktopPage } from '#ui/components/primitives/hotkeys/host-commands.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useChangeSharedSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useHostProfilesState } from '#ui/shell/hooks/use-host-profiles-state.ts'
import { changeShortcut, takeShortcut, type ShortcutClash } from './shortcut-changes.ts'

/** A change that needs combinations of other commands, until the person has decided. */
export interface ShortcutConflict {
  kind: 'record' | 'reset'
  command: ShortcutRow
  /**
   * The keys that the command is to have: a single combination when recorded, all its defaults
   * when reset.
   */
  combos: readonly string[]
  /**
   * The commands that give up their keys if the person agrees. The list is empty when a change is
   * saved without asking.
   */
  clashes: readonly ShortcutClash[]
}

const noOverrides: HotkeyOverrides = {}
/**
 * A stored value that fails the check counts as no overrides, so the page still works and every
 * command keeps its defaults.
 */
const overridesOf = (stored: unknown) => (isHotkeyOverrides(stored) ? stored : noOverrides)

export function useShortcuts() {
  const t = useTranslation()
  const isMac = isMacPlatform()
  const { value, loaded } = useSettingWithLocal(hotkeyOverridesKey)
  const { mutate } = useChangeSharedSetting()
  const overrides = overridesOf(value)
  const manager = useHotkeyManager()
  // The default profile has a current of null, and without a host there may be no state at all.
  // Neither is a string, so in both cases the global keys can be changed.
  const isOtherProfile = typeof useHostProfilesState()?.current === 'string'
  const rows = useMemo(() => {
    const isDevelopment = getHostBridge()?.devInstance !== undefined
    const isDesktop = isDesktopPage()
    // Rows of the main layer are for desktop pages only. Among the others, a general command needs
    // default keys, a place among the host commands or a manager that finds it eligible, while
    // those of other groups stay in any case.
    const offered = listShortcutRows({ isMac, isDesktop, isDevelopment }).filter(({ id, group, defaults, layer }) => {
      if (layer === 'main') return isDesktop
      // Commands of the whole window that this build, or this person's services, don't have.
      return group !== 'general' || defaults.length > 0 || hostCommands.has(id) || manager?.isEligible(id)
    })
    // Keys that work in every program are those of the default profile.
    return offered.map((row) => (row.global && isOtherProfile ? { ...row, fixed: true } : row))
  }, [isMac, manager, isOtherProfile])
  const [conflict, setConflict] = useState<ShortcutConflict | null>(null)
  const state = { rows, overrides, isMac }

  const save = ({ kind, command, combos, clashes }: ShortcutConflict) => {
    // The question goes away at once, without waiting for the write.
    setConflict(null)
    mutate({
      key: hotkeyOverridesKey,
      // The change is worked out from the stored value, not from the overrides of this render. If
      // another window has meanwhile given open-settings new keys, that entry stays beside the new
      // one. The clashes are still those found when the person asked.
      change: (stored) => takeShortcut(command, combos, clashes, { ...state, overrides: overridesOf(stored) }),
    })
    announceText(t(`settings.shortcuts.announce.${kind}`, { label: t(command.label) }))
  }
  const change = (kind: ShortcutConflict['kind'], command: ShortcutRow, combos: readonly string[]) => {
    // Clashes are looked for in the overrides that this render shows, which is why the callers
    // have to wait for isReady.
    const outcome = changeShortcut(command, combos, state)
    if ('clashes' in outcome) setConflict({ kind, command, combos, clashes: outcome.clashes })
    else save({ kind, command, combos, clashes: [] })
  }
  return {
    rows,
    overrides,
    isMac,
    /** Until the stored combinations are known, nobody can tell which ones are taken. */
    isReady: loaded,
    record: (command: ShortcutRow, combo: string) => change('record', command, [combo]),
    reset: (command: ShortcutRow) => change('reset', command, command.defaults),
    conflict,
    resolve: save,
    cancel: () => setConflict(null),
  }
}

export type Shortcuts = ReturnType<typeof useShortcuts>
