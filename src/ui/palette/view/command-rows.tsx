/*
 * Lists the palette's commands for the typed text under headings, and draws a single command as a
 * row. `CommandRows` gathers commands, use counts and text, has them ranked into groups and passes
 * each command to `CommandRow`, which the list of mixed results uses as well. Choosing a row calls
 * its `onRun`. Hotkey rows also show their keys and may offer a button that asks the frame for the
 * shortcut editor.
 */
import { AppWindow, CircleUser, Keyboard, Server, Settings2, Terminal } from 'lucide-react'
import { use } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ShortcutLabel } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePaletteCommands, useRunCommand } from '../commands/use-palette-commands.ts'
import type { PaletteCommand } from '../ranking/palette-command.ts'
import { rankPaletteCommands } from '../ranking/rank-commands.ts'
import { useUseCounts } from '../use-counts.ts'
import { usePaletteQuery, type PaletteFrame } from './frame.ts'
import styles from './palette.module.css'
import { HighlightContext } from './row-menu.tsx'
import { PaletteGroup, PaletteRow, rowId } from './row.tsx'

export function CommandRows({ frame: { close, changeShortcut } }: { frame: PaletteFrame }) {
  const t = useTranslation()
  const query = usePaletteQuery()
  const commands = usePaletteCommands()
  const uses = useUseCounts()
  const run = useRunCommand(close)
  // Hotkeys go by their own group, and profiles, windows and remotes by their kind. Whatever is
  // left, such as `settings-page`, falls under settings, and so would a new kind that `isNamed`
  // doesn't know.
  const headingOf = (command: PaletteCommand) => {
    if (command.kind === 'hotkey') return t(`hotkey.group.${command.group}`)
    if (isNamed(command)) return t(`goToCommand.group.${command.kind}`)
    return t('goToCommand.group.settings')
  }
  const groups = rankPaletteCommands(query, commands, uses, {
    ofGroup: headingOf,
    recent: t('goToCommand.group.recent'),
  })
  // Groups can be present and still hold no commands, so each is looked into. `every` is also true
  // for an empty list of groups.
  if (groups.every((group) => group.commands.length === 0)) {
    return <p className={styles.note}>{t('goToCommand.empty')}</p>
  }
  // A group without a heading takes its position as its key.
  return groups.map(({ heading, commands: own }, index) => (
    <PaletteGroup key={heading ?? index} heading={heading}>
      {own.map((command) => (
        <CommandRow key={command.key} command={command} onRun={() => run(command)} onChangeShortcut={changeShortcut} />
      ))}
    </PaletteGroup>
  ))
}

/**
 * Kinds without an entry here, `hotkey` among them, get the `Terminal` icon in `CommandRow`.
 */
const icons: Partial<Record<PaletteCommand['kind'], IconComponent>> = {
  'settings-page': Settings2,
  profile: CircleUser,
  window: AppWindow,
  remote: Server,
}

/**
 * The guard narrows `kind` so that message keys can be built from it. A kind added here needs a
 * message under both `goToCommand.group` and `goToCommand.open`.
 */
const isNamed = (command: PaletteCommand): command is PaletteCommand & { kind: 'profile' | 'window' | 'remote' } =>
  command.kind === 'profile' || command.kind === 'window' || command.kind === 'remote'

interface CommandRowProps {
  command: PaletteCommand
  onRun: () => void
  onChangeShortcut: PaletteFrame['changeShortcut']
}

/**
 * Spreading `false` adds no props, so just the hotkey rows get `trailing` and `controls`.
 */
export function CommandRow({ command, onRun, onChangeShortcut }: CommandRowProps) {
  const t = useTranslation()
  const Icon = icons[command.kind] ?? Terminal
  return (
    <PaletteRow
      value={command.key}
      icon={<Icon aria-hidden className={iconClass()} />}
      title={isNamed(command) ? t(`goToCommand.open.${command.kind}`, { name: command.label }) : command.label}
      {...(command.kind === 'hotkey' && {
        trailing: <ShortcutLabel shortcut={command.id}>{null}</ShortcutLabel>,
        controls: command.rebindable && <ChangeShortcutButton command={command} onChange={onChangeShortcut} />,
      })}
      onChoose={onRun}
    />
  )
}

interface ChangeShortcutButtonProps {
  command: { key: string; id: string }
  onChange: PaletteFrame['changeShortcut']
}

/** On the highlighted row. */
function ChangeShortcutButton({ command: { key, id }, onChange }: ChangeShortcutButtonProps) {
  const t = useTranslation()
  // The context holds the id of the highlighted element, so the command's key goes through `rowId`
  // before the two are compared.
  const isHighlighted = use(HighlightContext) === rowId(key)
  // `useCompactLayout` is a hook and stands first so that it runs on each render. Behind the `||`
  // it would be skipped whenever the row isn't highlighted.
  if (useCompactLayout() || !isHighlighted) return null
  // Preventing the default of the mouse press keeps the focus in the text field, and `tabIndex`
  // keeps the button out of the Tab order.
  return (
    <IconButton
      size="xs"
      tabIndex={-1}
      label={t('palette.action.changeShortcut')}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => onChange(id)}
    >
      <Keyboard aria-hidden />
    </IconButton>
  )
}
