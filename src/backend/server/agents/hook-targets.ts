import { mkdirSync } from 'node:fs'
import type { DataFolderHookTarget } from '#backend/agents/terminal/hooks/qm/hook-registrar.ts'

/** An agent whose hooks lie in its data folder, which may be a separate one for a profile of Orvane. */
export interface HookedAdapter {
  id: string
  /** The agent's name in the `qm` tool, if it has another there. */
  qmClientId?: string
  dataFolderHooks?: {
    /** The environment variable that names the folder to the agent. */
    envVar: string
    terminalsUseItInDefaultProfile?: boolean
    /** Whether the folder has the hooks. */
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

/** @uncalled */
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
