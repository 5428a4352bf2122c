/*
 * Edits the list of a repository's commands as a draft and saves it as a set of edits.
 * `useCommandsDraft` keeps the edited list together with the saved list it is based on, and merges
 * the two whenever a new saved list arrives. `CommandsEditor` draws the draft and passes every
 * change back as a whole new list. A save sends the difference to the backend, puts the answer in
 * the query cache and makes it the new base, with later typing merged on top.
 */
import { useQueryClient } from '@tanstack/react-query'
import { ArrowDown, ArrowUp, Plus, Trash2 } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import type { RepoCommand } from '#common/repositories/commands.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { changeCacheAtOnce } from '#ui/foundation/cache/query-client.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import styles from '../repositories.module.css'
import { newCommand, repoCommandsQuery } from '#ui/work/menus/run-commands.ts'
import { commandEdits, mergeEditedCommands } from './merge-edited-commands.ts'

/**
 * The id is made here, before any save, so that a new line has a stable key and can be found for
 * focus and merging.
 */
const emptyLine = (): RepoCommand => ({ id: crypto.randomUUID(), name: '', command: '', trigger: 'manual' })

export interface CommandsDraft {
  commands: readonly RepoCommand[]
  /** The id of the line that the person came for. */
  firstId: string | undefined
  /**
   * Takes the complete list, in its new order, and not just the line that changed.
   */
  change: (commands: readonly RepoCommand[]) => void
  /** The ids of the lines that kept the list from being saved, as they would run nothing. */
  incompleteIds: readonly string[]
  isDirty: boolean
  save: () => Promise<boolean>
}

/** The commands of a repository while they are edited. What others save meanwhile is taken over. */
export function useCommandsDraft(
  repoId: string,
  saved: readonly RepoCommand[],
  focusCommand: string | undefined,
): CommandsDraft {
  const { app } = useBackendClient()
  // Made in the initializer, so it happens once. A line made on each render would get a new id
  // every time.
  const [begun] = useState(() => (focusCommand === newCommand ? emptyLine() : undefined))
  // Both lists sit in one state, so that an edit is never paired with a base it didn't start from.
  const [{ edited, base }, set] = useState({ edited: begun ? [...saved, begun] : saved, base: saved })
  // Setting state during render makes React render again at once, before the old list is drawn. It
  // ends because `base` then equals `saved`; the caller must pass the same array while nothing has
  // changed, or this would go on without end.
  if (base !== saved) set({ edited: mergeEditedCommands(edited, base, saved), base: saved })
  const [isRefused, refuse] = useState(false)
  const queryClient = useQueryClient()
  const isDirty = commandEdits(edited, saved).length > 0
  // A new line in which nothing was written. A stored line that was emptied doesn't count, as
  // leaving it out would remove the command without a word.
  const isBlank = ({ id, name, command }: RepoCommand) =>
    !name.trim() && !command.trim() && !saved.some((each) => each.id === id)
  // A name without a command line, such as 'Test' with nothing to run, is incomplete. A new line
  // with neither is merely blank.
  const incompleteIds = edited.filter((line) => !line.command.trim() && !isBlank(line)).map(({ id }) => id)
  return {
    commands: edited,
    firstId: begun?.id ?? focusCommand,
    change: (commands) => set({ edited: commands, base: saved }),
    incompleteIds: isRefused ? incompleteIds : [],
    isDirty,
    async save() {
      // Marks appear only after a save was refused. From then on they follow the typing, so a line
      // loses its mark as soon as it has a command.
      refuse(incompleteIds.length > 0)
      if (incompleteIds.length > 0) return false
      const whole = edited.filter((line) => !isBlank(line))
      try {
        // `edited` is still the list as it was when this save began. The merge below uses it as
        // its base, to tell what was typed later from what was sent.
        const next = await app.editRepoCommands(repoId, commandEdits(whole, saved))
        // The list that was saved before must not be merged into the new one.
        changeCacheAtOnce(() => queryClient.setQueryData(repoCommandsQuery({ app }, repoId).queryKey, next))
        // What was typed meanwhile stays, and is still to be saved.
        set((now) => ({ edited: mergeEditedCommands(now.edited, edited, next), base: next }))
        return true
      } catch (err) {
        // The failure is reported here and answered with false, so callers need no `catch`. The
        // draft is untouched and can be saved again.
        reportTaskFailure('runCommand.saveFailed', err as Error)
        return false
      }
    },
  }
}

export function CommandsEditor({ draft }: { draft: CommandsDraft }) {
  const { commands, change, incompleteIds, isDirty, save, firstId } = draft
  const problemId = useId()
  const t = useTranslation()
  const [isSaving, setSaving] = useState(false)
  const lines = useRef<HTMLUListElement>(null)
  // Starts with the line the person came for and afterwards names the one added last.
  const [focusId, focus] = useState(firstId)
  useEffect(() => {
    // Runs after the line is in the document, and only when the id changes, so typing elsewhere
    // doesn't lose the focus. The first input of a line is its name. The id is escaped because it
    // becomes part of a selector.
    if (focusId) lines.current?.querySelector<HTMLElement>(`[data-command="${CSS.escape(focusId)}"] input`)?.focus()
  }, [focusId])
  const add = () => {
    const line = emptyLine()
    // React applies both updates in one render, so the line exists when the effect looks for it.
    change([...commands, line])
    focus(line.id)
  }
  const replace = (id: string, patch: Partial<RepoCommand>) =>
    change(commands.map((command) => (command.id === id ? { ...command, ...patch } : command)))
  // Takes the line out first, so `to` is its index in the finished list: for a, b, c, `move(0, 1)`
  // gives b, c and then b, a, c. The buttons are disabled at the ends, which keeps `to` in range.
  const move = (index: number, to: number) => change(commands.toSpliced(index, 1).toSpliced(to, 0, commands[index]!))
  return (
    <>
      {commands.length === 0 && <p className={styles.empty}>{t('runCommand.noneYet')}</p>}
      <ul ref={lines} className={styles.commands}>
        {commands.map(({ id, name, command, trigger, agentsStartWithoutAsking }, index) => (
          <li key={id} data-command={id}>
            <Input
              size="sm"
              aria-label={t('runCommand.name')}
              placeholder={t('runCommand.name')}
              value={name}
              onChange={({ target }) => replace(id, { name: target.value })}
            />
            <Input
              size="sm"
              aria-label={t('runCommand.commandLine')}
              placeholder="npm test"
              spellCheck={false}
              autoComplete="off"
              className={styles.code}
              value={command}
              {...(incompleteIds.includes(id) && {
                status: 'error',
                'aria-invalid': true,
                'aria-describedby': `${problemId}-${id}`,
              })}
              onChange={({ target }) => replace(id, { command: target.value })}
            />
            <span className={styles.commandActions}>
              <IconButton
                size="xs"
                label={t('runCommand.moveUp')}
                disabled={index === 0}
                onClick={() => move(index, index - 1)}
              >
                <ArrowUp aria-hidden />
              </IconButton>
              <IconButton
                size="xs"
                label={t('runCommand.moveDown')}
                disabled={index === commands.length - 1}
                onClick={() => move(index, index + 1)}
              >
                <ArrowDown aria-hidden />
              </IconButton>
              <IconButton
                size="xs"
                label={t('runCommand.remove', { name: name || command })}
                onClick={() => change(commands.filter((each) => each.id !== id))}
              >
                <Trash2 aria-hidden />
              </IconButton>
            </span>
            {incompleteIds.includes(id) && (
              <p id={`${problemId}-${id}`} role="alert" className={styles.incomplete}>
                {t('runCommand.commandLineMissing')}
              </p>
            )}
            <LabelledCheckbox
              className={styles.trigger}
              size="sm"
              checked={trigger === 'copy-created'}
              onCheckedChange={(checked) => replace(id, { trigger: checked ? 'copy-created' : 'manual' })}
              label={t('runCommand.onCreate')}
            />
            {agentsStartWithoutAsking !== undefined && (
              <LabelledCheckbox
                className={styles.trigger}
                size="sm"
                checked={agentsStartWithoutAsking}
                onCheckedChange={(checked) => replace(id, { agentsStartWithoutAsking: checked })}
                label={t('runCommand.agentsStart')}
              />
            )}
          </li>
        ))}
      </ul>
      <div className={styles.editorActions}>
        <Button size="sm" onClick={add}>
          <Plus aria-hidden />
          {t('runCommand.createCommand')}
        </Button>
        {isDirty && (
          <Button
            size="sm"
            variant="primary"
            loading={isSaving}
            onClick={async () => {
              // The fields stay open to typing during this time. `save` gives false for a failed
              // request instead of throwing, so the button is released then too.
              setSaving(true)
              await save()
              setSaving(false)
            }}
          >
            {t('runCommand.save')}
          </Button>
        )}
      </div>
    </>
  )
}
