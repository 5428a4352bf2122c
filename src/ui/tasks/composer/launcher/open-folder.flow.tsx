/*
 * Runs once when shown and draws nothing: it waits for the person's choice, closes its own flow,
 * and then opens the launcher with the chosen place already staged, either as a repository or as a
 * plain folder.
 */
import { openLauncher } from '#ui/foundation/launcher/launcher-state.ts'
import type { FlowProps } from '#ui/shell/frame/flows.ts'
import { useRunOnce } from '#ui/shell/hooks/use-run-once.ts'
import { useFolderChoice } from '#ui/tasks/dialogs/add/locations/use-open-folder-pick.ts'
import { configOfAddedRepo } from '../repo/place-config.ts'
import { defaultStrategyValue, useWorkingCopyMode } from '../repo/strategy-value.ts'
import type { NewTaskSeed } from '#ui/work/composer/staged-resources.ts'
import { toLauncherSeed } from './launcher-seeds.ts'

/** Lets the person choose a folder or repository of the machine, and begins a task in it. */
export default function OpenFolder({ onClose }: FlowProps['open-folder']) {
  const { choose } = useFolderChoice()
  const [mode] = useWorkingCopyMode()
  useRunOnce(async () => {
    const added = await choose()
    // Stands before the check so that a choice that yields nothing closes the flow too. Nothing is
    // rendered here by which it could be closed otherwise.
    onClose()
    if (!added) return
    const seed: NewTaskSeed =
      added.kind === 'repo'
        ? { repos: [configOfAddedRepo(added, defaultStrategyValue(mode))] }
        : { folders: [{ resourceId: added.resource.id, path: added.resource.path, name: added.resource.name }] }
    openLauncher('scratch', toLauncherSeed(seed))
  })
  return null
}
