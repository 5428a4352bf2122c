import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { useHotkeyManager } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useRouter } from '@tanstack/react-router'
import { useState } from 'react'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { settingsPageIds } from '#ui/foundation/routes/page-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { commandKeyOf } from '../ranking/rank-commands.ts'
import type { PaletteCommand } from '../ranking/palette-command.ts'
import { countUse } from '../use-counts.ts'

/** The palette's own keys open it, and mean nothing inside. */
const ownCommands = new Set(['go-to-file', 'go-to-task', 'palette-scope'])

/** What could be done at the moment when the palette opened, and the settings. */
export function usePaletteCommands(): readonly PaletteCommand[] {
  const t = useTranslation()
  const manager = useHotkeyManager()
  const pages = usePages()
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
      group,
      rebindable: !fixed,
    }),
  )
  const settings = settingsPageIds
    .filter((id) => pages.has(`settings-${id}`))
    .map((id): PaletteCommand => {
      const label = t(`settings.page.${id}`)
      return { kind: 'settings-page', key: `settings:${id}`, label, keywords: label.split(/\s+/), firstSectionId: id }
    })
  return [...hotkeys, ...settings]
}

/** Runs a command once the palette has closed, and the person is back where they were. */
export function useRunCommand(close: () => void) {
  const router = useRouter()
  const manager = useHotkeyManager()
  return (command: PaletteCommand) => {
    if (command.kind !== 'window') countUse(command.key)
    close()
    // The dialog gives the focus back when it has gone.
    requestAnimationFrame(() =>
      setTimeout(() => {
        if (command.kind === 'hotkey') manager?.executeById(command.id)
        if (command.kind === 'settings-page') void router.navigate({ href: `/settings/${command.firstSectionId}` })
      }),
    )
  }
}
