import { Settings2, Terminal } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { ShortcutLabel } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePaletteCommands, useRunCommand } from '../commands/use-palette-commands.ts'
import type { PaletteCommand } from '../ranking/palette-command.ts'
import { rankPaletteCommands } from '../ranking/rank-commands.ts'
import { useUseCounts } from '../use-counts.ts'
import type { PaletteFrame } from './frame.ts'
import styles from './palette.module.css'
import { PaletteGroup, PaletteRow } from './row.tsx'

export function CommandRows({ frame: { query, close } }: { frame: PaletteFrame }) {
  const t = useTranslation()
  const commands = usePaletteCommands()
  const uses = useUseCounts()
  const run = useRunCommand(close)
  const headingOf = (command: PaletteCommand) =>
    command.kind === 'hotkey' ? t(`hotkey.group.${command.group}`) : t('goToCommand.group.settings')
  const groups = rankPaletteCommands(query, commands, uses, {
    ofGroup: headingOf,
    recent: t('goToCommand.group.recent'),
  })
  if (groups.every((group) => group.commands.length === 0)) {
    return <p className={styles.note}>{t('goToCommand.empty')}</p>
  }
  return groups.map(({ heading, commands: own }, index) => (
    <PaletteGroup key={heading ?? index} heading={heading}>
      {own.map((command) => (
        <CommandRow key={command.key} command={command} onRun={run} />
      ))}
    </PaletteGroup>
  ))
}

export function CommandRow({ command, onRun }: { command: PaletteCommand; onRun: (command: PaletteCommand) => void }) {
  const Icon = command.kind === 'settings-page' ? Settings2 : Terminal
  return (
    <PaletteRow
      value={command.key}
      icon={<Icon aria-hidden className={iconClass()} />}
      title={command.label}
      {...(command.kind === 'hotkey' && { trailing: <ShortcutLabel shortcut={command.id}>{null}</ShortcutLabel> })}
      onChoose={() => onRun(command)}
    />
  )
}
