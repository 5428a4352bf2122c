import type { RepoCommand, RepoCommandEdit, RepoCommandFields } from '#common/repositories/commands.ts'

const isSame = (one: RepoCommand, other: RepoCommand) =>
  one.name === other.name && one.command === other.command && one.trigger === other.trigger

const byId = (commands: readonly RepoCommand[]) => new Map(commands.map((command) => [command.id, command]))

/**
 * What an editor shows after somebody else has saved the list. The person's own changes stay; all else follows what was
 * saved.
 */
export function mergeEditedCommands(
  edited: readonly RepoCommand[],
  previousSaved: readonly RepoCommand[],
  nextSaved: readonly RepoCommand[],
): RepoCommand[] {
  const [before, now, here] = [byId(previousSaved), byId(nextSaved), byId(edited)]
  const isOwn = (command: RepoCommand) => {
    const saved = before.get(command.id)
    return saved === undefined || !isSame(saved, command)
  }
  const attached = new Map<string | null, RepoCommand[]>()
  let last: string | null = null
  for (const command of edited) {
    if (now.has(command.id)) last = command.id
    else if (isOwn(command)) attached.getOrInsertComputed(last, () => []).push(command)
  }
  return [
    ...(attached.get(null) ?? []),
    ...nextSaved.flatMap((saved) => {
      const own = here.get(saved.id)
      // Deleted here.
      const shown = !own && before.has(saved.id) ? [] : [own && isOwn(own) ? own : saved]
      return [...shown, ...(attached.get(saved.id) ?? [])]
    }),
  ]
}

const fieldsOf = ({ name, command, trigger }: RepoCommand): RepoCommandFields => ({
  name: name.trim(),
  command: command.trim(),
  trigger: trigger === 'copy-created' ? trigger : 'manual',
})

/** What leads from the saved list to the edited one. New commands go to the end; `orderEdits` puts them in their places. */
export function commandEdits(edited: readonly RepoCommand[], saved: readonly RepoCommand[]): RepoCommandEdit[] {
  const [here, before] = [byId(edited), byId(saved)]
  return [
    ...saved.flatMap(({ id }): RepoCommandEdit[] => (here.has(id) ? [] : [{ kind: 'remove', id }])),
    ...edited.flatMap((command): RepoCommandEdit[] => {
      const known = before.get(command.id)
      if (!known) return [{ kind: 'add', command: fieldsOf(command) }]
      return isSame(known, command) ? [] : [{ kind: 'update', id: command.id, patch: fieldsOf(command) }]
    }),
  ]
}

/** From the list as it was saved just now to the order of the editor. */
export function orderEdits(edited: readonly RepoCommand[], stored: readonly RepoCommand[]): RepoCommandEdit[] {
  const storedIds = new Set(stored.map(({ id }) => id))
  const known = new Set(edited.map(({ id }) => id))
  const added = stored.filter(({ id }) => !known.has(id)).map(({ id }) => id)
  const wanted = edited.flatMap(({ id }) => (storedIds.has(id) ? [id] : added.splice(0, 1)))
  if (wanted.every((id, index) => id === stored[index]?.id)) return []
  return wanted.toReversed().map((id, index, ids) => ({ kind: 'move', id, beforeId: ids[index - 1] ?? null }))
}
