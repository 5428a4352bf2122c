/*
 * Lists commands with their shortcuts by group, filters them, and lets the person record or reset
 * them. The page holds the shortcuts' state and passes it down, while a row only keeps whether it
 * is recording. Recorded keys go from the row to `record`; when a conflict comes of it, the page
 * shows the dialog, whose answer goes to `resolve` or `cancel`.
 */
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { HotkeyGroup } from '#contract/hotkeys/catalog.ts'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import type { ShortcutRow } from '#ui/components/primitives/hotkeys/bindings.ts'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { toSearchWords } from '../search/search-settings.ts'
import { ConflictDialog } from './conflict-dialog.tsx'
import { combosOf } from './shortcut-changes.ts'
import { ResetShortcutButton, ShortcutCombos, ShortcutsSaveFailure } from './shortcut-parts.tsx'
import { ShortcutRecorder } from './shortcut-recorder.tsx'
import styles from './shortcuts.module.css'
import { useShortcuts, type Shortcuts } from './use-shortcuts.ts'

/**
 * The order on the page. A command whose group is missing here isn't shown, even if the filter
 * finds it.
 */
const groups: readonly HotkeyGroup[] = ['general', 'navigation', 'dashboard', 'taskPage', 'chat', 'changes', 'codeView']

export default function KeyboardShortcutsPage() {
  const t = useTranslation()
  const shortcuts = useShortcuts()
  const [filter, setFilter] = useState('')
  const { rows, overrides, isMac, conflict, resolve, cancel } = shortcuts

  const wanted = toSearchWords(filter)
  const fits = (row: ShortcutRow) => {
    // Uses the combinations in force, so a changed command is found by its new keys and no longer
    // by its defaults.
    const caps = combosOf(row, overrides).flatMap((combo) => comboKeycaps(combo, { isMac, t }))
    const words = toSearchWords([t(row.label), ...caps.map(({ label }) => label)].join(' '))
    // Every word of the filter must begin some word of the label or the keycaps: 'op fi' finds
    // 'open file', 'pen' doesn't.
    return wanted.every((word) => words.some((each) => each.startsWith(word)))
  }
  // Undefined means that nothing is filtered. An empty set is different: it hides all groups and
  // brings up the line that nothing matches.
  const visible = wanted.length > 0 ? new Set(rows.filter(fits).map(({ id }) => id)) : undefined

  return (
    <>
      <SettingAnchor settingId="keyboard-shortcuts">
        <Input
          type="search"
          size="md"
          aria-label={t('settings.shortcuts.filter')}
          placeholder={t('settings.shortcuts.filter')}
          value={filter}
          onChange={(event) => setFilter(event.target.value)}
        />
        <ShortcutsSaveFailure />
      </SettingAnchor>
      {groups.map((group) => (
        <ShortcutGroupList key={group} group={group} visible={visible} shortcuts={shortcuts} />
      ))}
      {visible?.size === 0 && <p className={styles.none}>{t('settings.shortcuts.noMatch', { filter })}</p>}
      {conflict && <ConflictDialog conflict={conflict} isMac={isMac} onTake={resolve} onClose={cancel} />}
    </>
  )
}

interface ShortcutGroupListProps {
  group: HotkeyGroup
  /** The ids of the commands that are shown; without it, all. */
  visible?: ReadonlySet<string> | undefined
  shortcuts: Shortcuts
}

function ShortcutGroupList({ group, visible, shortcuts }: ShortcutGroupListProps) {
  const t = useTranslation()
  const section = useSettingsSections()
  const rows = shortcuts.rows.filter((row) => row.group === group && (visible?.has(row.id) ?? true))
  // Leaves out the heading too when the filter keeps none of the group's commands.
  if (rows.length === 0) return null
  return (
    <SettingsSection {...section(`shortcuts-${group}`)} surface="plain">
      <ul aria-label={t(`hotkey.group.${group}`)} className={styles.list}>
        {rows.map((row) => (
          <ShortcutListRow key={row.id} row={row} shortcuts={shortcuts} />
        ))}
      </ul>
    </SettingsSection>
  )
}

function ShortcutListRow({ row, shortcuts }: { row: ShortcutRow; shortcuts: Shortcuts }) {
  const t = useTranslation()
  // Cancelling the recorder gives the focus back to the record button; leaving it only closes it,
  // since the focus has gone elsewhere by the person's own move.
  const [isRecording, setRecording] = useState(false)
  const { overrides, isMac, isReady, record, reset } = shortcuts
  const label = t(row.label)
  // Both the combinations and the record button use this id, so that a screen reader can read the
  // current keys with the button.
  const combosId = `shortcut-${row.id}`
  const recordButton = useRef<HTMLButtonElement>(null)
  /** At once: a question about the new keys gives the focus back to where it was when it opened. */
  const endRecording = () => {
    // The record button isn't mounted during recording. Without the flush, the ref would still be
    // null on the next line and the focus would go nowhere.
    flushSync(() => setRecording(false))
    recordButton.current?.focus()
  }
  return (
    <li className={styles.row}>
      <span className={styles.command}>{label}</span>
      {isRecording ? (
        <ShortcutRecorder
          label={label}
          isMac={isMac}
          onCancel={endRecording}
          onLeave={() => setRecording(false)}
          onRecord={(combo) => {
            // The recorder has to be closed before `record`, which may lead to the conflict
            // dialog.
            endRecording()
            record(row, combo)
          }}
        />
      ) : (
        <>
          <ShortcutCombos combos={combosOf(row, overrides)} id={combosId} />
          <span className={styles.actions}>
            {!row.fixed && row.id in overrides && (
              <ResetShortcutButton
                label={label}
                onReset={() => {
                  // The record button is disabled until the shortcuts are ready; this one isn't,
                  // so the check is made here.
                  if (!isReady) return
                  // The reset button disappears together with the override, and the focus would be
                  // lost with it, so it moves first.
                  recordButton.current?.focus()
                  reset(row)
                }}
              />
            )}
            {!row.fixed && (
              <Button
                size="xs"
                disabled={!isReady}
                aria-label={t('settings.shortcuts.recordNamed', { label })}
                aria-describedby={combosId}
                onClick={() => setRecording(true)}
                ref={recordButton}
              >
                {t('settings.shortcuts.record')}
              </Button>
            )}
          </span>
        </>
      )}
    </li>
  )
}
