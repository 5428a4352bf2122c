import { mkdirSync } from 'node:fs'
import type { DataFolderHookTarget } from '#backend/agents/terminal/hooks/qm/hook-registrar.ts'

/** Agents whose hooks lie in their data folder, which a profile of Orvane may have of its own. */
export interface HookedAdapter {
  id: string
  /** The agent's name for the `qm` tool, where that is another. */
  qmClientId?: string
  dataFolderHooks?: {
    /** Tells the agent where its folder is. */
    envVar: string
    terminalsUseItInDefaultProfile?: boolean
    /** Whether the folder has the hooks already. */
    hooked: (folder: string) => boolean
  }
  hooks?: { platform?: unknown }
}

export function dataFolderHookTargets(
  adapters: readonly HookedAdapter[],
  folderOf: (adapterId: string) => string | null,
  everyAdapter: boolean,
): DataFolderHookTarget[] {
  return adapters.flatMap(({ id, qmClientId, dataFolderHooks }) => {
    if (!dataFolderHooks || !(everyAdapter || dataFolderHooks.terminalsUseItInDefaultProfile)) return []
    const folder = folderOf(id)
    if (!folder || !makeFolder(folder)) return []
    const { envVar, hooked } = dataFolderHooks
    return [{ client: qmClientId ?? id, env: { [envVar]: folder }, force: !hooked(folder) }]
  })
}

export const adapterPlatformHooks = (adapters: readonly HookedAdapter[]): unknown[] =>
  adapters.flatMap(({ hooks }) => (hooks?.platform ? [hooks.platform] : []))

function makeFolder(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true })
    return true
  } catch {
    return false
  }
}
