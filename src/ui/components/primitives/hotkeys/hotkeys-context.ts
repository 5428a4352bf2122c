/*
 * Hands the hotkey manager and the current bindings down the component tree. Components outside a
 * provider get no manager and the catalog's own bindings, so callers have to expect null.
 */
import { createContext, use } from 'react'
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { effectiveCombo, type HotkeyBindings } from './bindings.ts'
import type { CommandBus } from './command-bus.ts'
import { isDesktopPage } from './host-commands.ts'
import type { HotkeyManager } from './hotkey-manager.ts'

interface Hotkeys {
  manager: HotkeyManager | null
  definitions: HotkeyBindings
}

/**
 * With the catalog as the default, a label can show a combination even where nothing runs
 * commands.
 */
export const HotkeysContext = createContext<Hotkeys>({ manager: null, definitions: HotkeyCatalog })

export const useHotkeyManager = (): HotkeyManager | null => use(HotkeysContext).manager
export const useCommandBus = (): CommandBus | null => use(HotkeysContext).manager?.bus ?? null

/** The combination that runs a command for this person; null when there is none. */
export function useEffectiveCombo(command: string | undefined): string | null {
  const { definitions } = use(HotkeysContext)
  // An absent command gives null without a lookup.
  return command ? effectiveCombo(command, { definitions, isDesktop: isDesktopPage() }) : null
}
