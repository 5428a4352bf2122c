/*
 * Gathers the data for the first tab and passes it to one of two views: `FirstRows` while nothing
 * is typed, `FoundRows` once there is a query.
 */
import { usePaletteCommands, useRunCommand } from '../commands/use-palette-commands.ts'
import { usePaletteTodos } from '../files/palette-todos.ts'
import { usePaletteTasks } from '../task-items.ts'
import { useUseCounts } from '../use-counts.ts'
import { FirstRows } from './first-rows.tsx'
import { FoundRows } from './found-rows.tsx'
import type { PaletteFrame } from './frame.ts'

/** What the first tab looks through. It stays as it is while somebody types. */
export interface PaletteSources {
  tasks: ReturnType<typeof usePaletteTasks>
  todos: ReturnType<typeof usePaletteTodos>
  commands: ReturnType<typeof usePaletteCommands>
  uses: ReturnType<typeof useUseCounts>
  run: ReturnType<typeof useRunCommand>
}

export function AllRows({ frame }: { frame: PaletteFrame }) {
  // Read here and not in the two views, so the hooks stay mounted when the first letter swaps one
  // view for the other. Only the to-dos are told whether there is a query.
  const sources: PaletteSources = {
    tasks: usePaletteTasks(),
    todos: usePaletteTodos(frame.hasQuery),
    commands: usePaletteCommands(),
    uses: useUseCounts(),
    run: useRunCommand(frame.close),
  }
  const Rows = frame.hasQuery ? FoundRows : FirstRows
  return <Rows frame={frame} sources={sources} />
}
