/*
 * Works out the next list of commands from one edit and returns it as a new array, so the list
 * that was given stays as it was.
 */
import { randomUUID } from 'node:crypto'
import type { RepoCommand, RepoCommandEdit, RepoCommandFields } from '#common/repositories/commands.ts'
import { CodedError } from '#common/server/coded-error.ts'

export function requireCommand(commands: readonly RepoCommand[], commandId: string): RepoCommand {
  const command = commands.find(({ id }) => id === commandId)
  if (!command) throw new CodedError('command_not_found', `Command not found: ${commandId}`, { kind: 'not-found' })
  return command
}

export function applyCommandEdit(commands: readonly RepoCommand[], edit: RepoCommandEdit): RepoCommand[] {
  if (edit.kind === 'add') {
    const known = commands.find(({ id }) => id === edit.id)
    // Adding an id that is already listed patches that command at its place, so a repeated add
    // makes no duplicate.
    if (known) return commands.with(commands.indexOf(known), patchCommand(known, edit.command))
    return [...commands, { id: edit.id ?? randomUUID(), ...edit.command }]
  }
  const others = commands.filter(({ id }) => id !== edit.id)
  if (edit.kind === 'remove') return others
  const command = requireCommand(commands, edit.id)
  if (edit.kind === 'update') return commands.with(commands.indexOf(command), patchCommand(command, edit.patch))
  if (edit.beforeId === edit.id) return [...commands]
  const at = others.findIndex(({ id }) => id === edit.beforeId)
  // The position is counted without the moved command: A before C in A, B, C finds index 1 in B, C
  // and gives B, A, C. An unknown `beforeId` puts it last.
  return others.toSpliced(at < 0 ? others.length : at, 0, command)
}

/** Agents were allowed one command line, not whatever comes to stand under its name. */
function patchCommand(before: RepoCommand, patch: Partial<RepoCommandFields>): RepoCommand {
  const after = { ...before, ...patch }
  // A patch that changes the line loses the permission even if it grants it in the same edit.
  if (after.command !== before.command || !after.agentsStartWithoutAsking) delete after.agentsStartWithoutAsking
  return after
}
