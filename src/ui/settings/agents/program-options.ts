import type { AdapterBinaries } from '#common/agents/installs.ts'

export const autoProgram = 'auto'

export interface ProgramOption {
  /** The path, or `auto`. */
  value: string
  path: string | null
  version: string | null
  isAuto: boolean
}

/** The copies of an agent's program among which the person can choose. One that was chosen and isn't found is kept. */
export function listProgramOptions({ candidates, resolvedVersion, selectedPath }: AdapterBinaries): ProgramOption[] {
  const [first] = candidates
  const isListed = selectedPath === null || candidates.some(({ path }) => path === selectedPath)
  return [
    { value: autoProgram, path: first?.path ?? null, version: first?.version ?? null, isAuto: true },
    ...candidates.map(({ path, version }) => ({ value: path, path, version, isAuto: false })),
    ...(isListed ? [] : [{ value: selectedPath, path: selectedPath, version: resolvedVersion, isAuto: false }]),
  ]
}
