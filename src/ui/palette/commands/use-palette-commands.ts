/*
 * Gathers what the palette can run into one flat list of commands, and runs the one that is
 * chosen. Hotkeys, profiles, windows, remote machines and settings pages are mapped to rows with a
 * `kind`, a `key` and the data needed to act on them, and `useRunCommand` switches on that `kind`.
 * The `key` is also what `countUse` gets. The list is built while the palette is open, but a
 * command runs only after it was told to close.
 */
import { useQuery } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { useMemo, useState } from 'react'
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { useHotkeyManager } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { openSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { settingsEntriesForChannel } from '#ui/foundation/settings/settings-entries.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useOpenHostProfile } from '#ui/remote/profiles/use-open-host-profile.ts'
import { hostName } from '#ui/remote/settings/hosts/describe-host.ts'
import { useRemoteSwitch } from '#ui/remote/switch/use-remote-switch.ts'
import { listProfiles } from '#ui/settings/profiles/profile-list.ts'
import { useOpenProfile } from '#ui/settings/profiles/use-open-profile.ts'
import { hostProfileRows } from '#ui/tasks/guidance/profile-entries.ts'
import { useHostProfilesState } from '#ui/shell/hooks/use-host-profiles-state.ts'
import { commandKeyOf } from '../ranking/rank-commands.ts'
import type { PaletteCommand } from '../ranking/palette-command.ts'
import { countUse } from '../use-counts.ts'

/** The palette's own keys open it, and mean nothing inside. */
const ownCommands = new Set(['go-to-file', 'go-to-task', 'palette-scope'])

/**
 * Splits at white space, dots and commas: `Open, close` gives `Open` and `close`. A text that ends
 * in a dot also gives an empty last word.
 */
const wordsOf = (text: string) => text.split(/[\s.,]+/)

/**
 * What could be done at the moment when the palette opened, the settings, and the person's other windows. Their English
 * names find them in every language, as the guides have no others.
 */
export function usePaletteCommands(): readonly PaletteCommand[] {
  const t = useTranslation()
  const manager = useHotkeyManager()
  const pages = usePages()
  const profiles = useHostProfilesState()
  const canOpenThere = useOpenHostProfile() !== null
  const windows = useOtherWindows()
  const machines = useRemoteSwitch()
  // The initializer runs on the first render only, which freezes the set while the palette is
  // mounted. Labels are made from it on later renders too, so they still follow a change of
  // language. Without a `manager` the set is empty.
  const [eligible] = useState(
    () =>
      new Set(
        HotkeyCatalog.filter(
          ({ id, aliasOf, unlisted }) => !aliasOf && !unlisted && !ownCommands.has(id) && manager?.isEligible(id),
        ).map(({ id }) => id),
      ),
  )
  const hotkeys = HotkeyCatalog.filter(({ id }) => eligible.has(id)).map(
    ({ id, label, group, fixed }): PaletteCommand => ({
      kind: 'hotkey',
      key: commandKeyOf(id),
      id,
      label: t(label),
      keywords: t.locale === 'en' ? [] : wordsOf(translateToEnglish(label)),
      group,
      rebindable: !fixed,
    }),
  )
  // Which pages there are, the browser may have to ask its other processes, which is too slow for each key.
  const settings = useMemo(() => {
    // Grouped by section up front, so that a page can look up the entries of its sections by id
    // instead of going through all of them.
    const entries = Map.groupBy(settingsEntriesForChannel([]), ({ sectionId }) => sectionId)
    return pages.settings.listPages().map(({ id, titleKey, descriptionKey, sections }): PaletteCommand => {
      const ofSettings = sections
        .flatMap((section) => entries.get(section.id) ?? [])
        .flatMap(({ labelKey, synonymsKey }) => [labelKey, synonymsKey])
      const texts = [titleKey, descriptionKey, ...sections.map((section) => section.titleKey), ...ofSettings]
      // In another language the words of both that language and English become keywords. In
      // English a second pass would only double them.
      const languages = t.locale === 'en' ? [t] : [t, translateToEnglish]
      const keywords = languages.flatMap((say) => texts.flatMap((key) => (key ? wordsOf(say(key)) : [])))
      return { kind: 'settings-page', key: `settings:${id}`, label: t(titleKey), keywords, firstSectionId: id }
    })
  }, [pages, t])
  const others = (profiles ? listProfiles(profiles, t) : [])
    .filter(({ isCurrent }) => !isCurrent)
    .map(({ id, name }): PaletteCommand => ({
      kind: 'profile',
      key: `profile:${id ?? ''}`,
      label: name,
      profileId: id,
    }))
  const onHosts = (profiles ? hostProfileRows(profiles, canOpenThere) : []).map(
    ({ hostId, serverId, machine, name }): PaletteCommand => {
      // The name is filled in before the object is used twice: for the values of the label, and as
      // the `host` that `useRunCommand` opens later.
      const host = { hostId, serverId, machine, name: name ?? t('remote.profiles.unnamed') }
      return {
        kind: 'profile',
        key: `host-profile:${hostId}:${serverId}`,
        label: t('goToCommand.hostProfile', host),
        host,
      }
    },
  )
  return [
    ...hotkeys,
    ...others,
    ...onHosts,
    ...windows.map(({ id, label }): PaletteCommand => ({ kind: 'window', key: `window:${id}`, label, windowId: id })),
    ...machines.rows.map(({ config }): PaletteCommand => ({
      kind: 'remote',
      key: `remote:${config.id}`,
      label: hostName(config),
      targetId: config.id,
    })),
    ...(machines.switchToLocal
      ? [{ kind: 'remote' as const, key: 'remote:', label: t('remote.chip.thisComputer'), targetId: null }]
      : []),
    ...settings,
  ]
}

function useOtherWindows() {
  const desktop = getHostBridge()?.window
  // Runs only where the desktop bridge has a window part. `gcTime: 0` drops the answer on unmount,
  // so the next opening doesn't start with windows that may have closed since.
  const { data = [] } = useQuery({
    queryKey: ['desktopWindows'],
    // A bridge without `listWindows` gives an empty list, since a query function must not resolve
    // to `undefined`.
    queryFn: () => desktop?.listWindows?.() ?? [],
    enabled: desktop !== undefined,
    gcTime: 0,
    retry: false,
  })
  return data.filter(({ isCurrent }) => !isCurrent)
}

/** Runs a command once the palette has closed, and the person is back where they were. */
export function useRunCommand(close: () => void) {
  const router = useRouter()
  const manager = useHotkeyManager()
  const openProfile = useOpenProfile()
  const openHostProfile = useOpenHostProfile()
  const machines = useRemoteSwitch()
  const run = (command: PaletteCommand) => {
    switch (command.kind) {
      case 'hotkey':
        return manager?.executeById(command.id)
      case 'settings-page':
        return void openSettingsPlace(router, { href: `/settings/${command.firstSectionId}` })
      case 'profile':
        // Profiles here and on hosts share the kind `profile`, and only the presence of `host`
        // tells them apart. It has to be tested first, as it also narrows the type for `profileId`
        // below.
        if ('host' in command) return void openHostProfile?.(command.host)
        return void openProfile(command.profileId)
      case 'window':
        // It may have closed meanwhile.
        return void getHostBridge()
          ?.window?.focusWindow?.(command.windowId)
          .catch(() => {})
      case 'remote': {
        // The row for this computer has a `targetId` of null, so no machine is found for it and
        // `switchToLocal` is called.
        const row = machines.rows.find(({ config }) => config.id === command.targetId)
        return row ? machines.switchTo(row) : machines.switchToLocal?.()
      }
    }
  }
  // Counting and closing happen at once, the command later: the frame callback runs before the
  // next paint, and the timeout within it puts the command into a task of its own after that.
  // `run` is held by the closure, so it still works when the palette has unmounted by then.
  return (command: PaletteCommand) => {
    if (command.kind !== 'window') countUse(command.key)
    close()
    // The dialog gives the focus back when it has gone.
    requestAnimationFrame(() => setTimeout(() => run(command)))
  }
}
