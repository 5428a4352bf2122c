/*
 * Creates the one hotkey manager of the page, feeds it the catalog merged with the person's
 * overrides, and passes key presses and menu commands to it. A press goes to the manager first;
 * only when nobody takes it may the close key close the window. In the other direction, the host
 * is told which menu commands can run at the moment.
 */
import { useEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import { hotkeyOverridesKey, isHotkeyOverrides } from '#contract/hotkeys/overrides.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { pageLayers } from '../layers/layer-stack.ts'
import { commandOf, mergeOverrides, type HotkeyBindings } from './bindings.ts'
import { commandDeclined } from './command-bus.ts'
import { getHostWindow, getHostHotkeys, isDesktopPage, reportedCommands } from './host-commands.ts'
import { createHotkeyManager, type HotkeyManager } from './hotkey-manager.ts'
import { HotkeysContext } from './hotkeys-context.ts'
import { isMacPlatform, matchesCombo } from './key-combo.ts'

/** Runs the page's commands from keys and from the application's menu. Stands once around everything. */
export function HotkeysProvider({ children }: { children: ReactNode }) {
  // Created in the state's initializer, so one manager and its registrations last as long as the
  // provider.
  const [manager] = useState(() => createHotkeyManager({ isMac: isMacPlatform(), isDesktop: isDesktopPage() }))
  const { value: overrides } = useSettingWithLocal(hotkeyOverridesKey)
  // A setting of the wrong shape counts as no overrides.
  const definitions = useMemo(() => mergeOverrides(isHotkeyOverrides(overrides) ? overrides : {}), [overrides])

  useEffect(() => manager.attach(), [manager])
  useEffect(() => manager.setDefinitions(definitions), [manager, definitions])
  // Without a layer that takes Escape, the handler declines, so the press stays free for other
  // handlers and the browser.
  useEffect(
    () => manager.bus.on('escape', () => (pageLayers.dispatch('escape') ? undefined : commandDeclined)),
    [manager],
  )

  useEffect(() => {
    return getHostHotkeys().onExecute?.((command) => void manager.executeById(command))
  }, [manager])

  useEffect(() => {
    const handleKeyDown = (event: KeyboardEvent) => {
      // Read before the manager runs, since the manager itself prevents the default of a press it
      // takes.
      const wasHandled = event.defaultPrevented
      const isHandled = manager.handleKeyDown(event)
      const host = getHostWindow()
      // A declined press counts as unhandled too. An open dialog keeps the window from closing
      // behind it.
      if (wasHandled || isHandled || !host.close || hasOpenDialog() || !isCloseTabPress(event, definitions)) return
      event.preventDefault()
      host.close()
    }
    // Listens on the window while the event bubbles, so elements inside the page get the key first
    // and can claim it.
    window.addEventListener('keydown', handleKeyDown)
    return () => window.removeEventListener('keydown', handleKeyDown)
  }, [manager, definitions])

  useAvailableCommandsReport(manager)

  // Keeps the same object between renders, so that readers of the context don't render again for
  // nothing.
  const value = useMemo(() => ({ manager, definitions }), [manager, definitions])
  return <HotkeysContext value={value}>{children}</HotkeysContext>
}

/** Whether a dialog holds the page. Commands that would open something behind it ask first. */
export const hasOpenDialog = () => document.querySelector('[data-slot="dialog-overlay"][data-state="open"]') !== null

/** With no tab left to close, the key closes the window. */
const isCloseTabPress = (event: KeyboardEvent, definitions: HotkeyBindings) =>
  !event.repeat &&
  definitions.some(({ id, combo }) => commandOf(id) === 'close-tab' && combo && matchesCombo(event, combo))

/** Keeps the application menu's items as enabled as their commands. */
export function useAvailableCommandsReport(manager: HotkeyManager): void {
  // Starts undefined rather than empty, so that even an empty first list is reported.
  const lastReport = useRef<string>(undefined)
  useEffect(() => {
    const host = getHostWindow()
    if (!host.reportAvailableCommands) return
    const report = () => {
      const available = reportedCommands.filter((command) => manager.isEligible(command))
      const text = available.join(',')
      // Eligibility is announced on each registration and move of the focus; the host hears only
      // of a list that differs.
      if (text === lastReport.current) return
      lastReport.current = text
      host.reportAvailableCommands?.(available)
    }
    // Commands registered before this effect were announced to nobody here, so the first report
    // can't wait for a change.
    report()
    return manager.subscribeEligibility(report)
  }, [manager])
}
