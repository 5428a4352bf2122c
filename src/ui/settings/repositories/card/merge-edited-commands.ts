/*
 * Reconciles an edited command list with the saved one in two directions: `mergeEditedCommands`
 * brings a newer save into the editor, and `commandEdits` turns the editor's list into edits to
 * send. Both match commands by id, so ids must be unique within a list, and both use `isSame` to
 * tell a change.
 */
import type { RepoCommand, RepoCommandEdit, RepoCommandFields } from '#common/repositories/commands.ts'

/**
 * The flag counts as a difference only when it goes from set to false; `fieldsOf` likewise sends
 * it only as false.
 */
const isSame = (saved: RepoCommand, edited: RepoCommand) =>
  saved.name === edited.name &&
  saved.command === edited.command &&
  saved.trigger === edited.trigger &&
  !(saved.agentsStartWithoutAsking && edited.agentsStartWithoutAsking === false)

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
  // A command that the earlier save didn't have was added here, so it counts as own too.
  const isOwn = (command: RepoCommand) => {
    const saved = before.get(command.id)
    return saved === undefined || !isSame(saved, command)
  }
  // Own commands that the new save lacks, keyed by the command they follow; null means the start.
  // With `x a! b` edited and only `b` saved now, `x` and `a!` both wait under null and come out
  // before `b`.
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

const fieldsOf = ({ name, command, trigger, agentsStartWithoutAsking }: RepoCommand): RepoCommandFields => ({
  name: name.trim(),
  command: command.trim(),
  trigger: trigger === 'copy-created' ? trigger : 'manual',
  ...(agentsStartWithoutAsking === false && { agentsStartWithoutAsking }),
})

/** What leads from the saved list to the edited one. */
export function commandEdits(edited: readonly RepoCommand[], saved: readonly RepoCommand[]): RepoCommandEdit[] {
  const [here, before] = [byId(edited), byId(saved)]
  const removed = saved.filter(({ id }) => !here.has(id))
  const added = edited.filter(({ id }) => !before.has(id))
  const changed = edited.filter((command) => {
    const known = before.get(command.id)
    return known && !isSame(known, command)
  })
  const ids = edited.map(({ id }) => id)
  // New commands go to the end.
  const unmoved = [...saved.filter(({ id }) => here.has(id)), ...added]
  // Moving from the end means that each `beforeId` names a command already in its place. For `x a
  // c` the moves are `c` to the end, `a` before `c`, `x` before `a`.
  const moved = ids.every((id, index) => id === unmoved[index]!.id) ? [] : ids.toReversed()
  return [
    ...removed.map(({ id }) => ({ kind: 'remove', id }) as const),
    ...added.map((command) => ({ kind: 'add', id: command.id, command: fieldsOf(command) }) as const),
    ...changed.map((command) => ({ kind: 'update', id: command.id, patch: fieldsOf(command) }) as const),
    ...moved.map((id, index) => ({ kind: 'move', id, beforeId: moved[index - 1] ?? null }) as const),
  ]
}
